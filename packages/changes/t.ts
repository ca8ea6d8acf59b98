import { pairBlock } from "./src/intraline.ts";

const base = Array.from(
  { length: 300 },
  (_, i) =>
    `  const value${i % 900} = compute(${i % 321}, "${(i * 7) % 1000}") ?? defaults.get(${i});`,
);
const re = base.map((l) => l.replace("const", "let").replace("value", "result"));
const f = () => {
  for (let k = 0; k < 300; k += 6) pairBlock(base.slice(k, k + 6), re.slice(k, k + 6));
};
f();
f();
const ts = [];
for (let i = 0; i < +process.argv[2]!; i++) {
  const t = performance.now();
  f();
  ts.push(performance.now() - t);
}
console.log("50 blocks of 6x6:", Math.min(...ts).toFixed(1));
