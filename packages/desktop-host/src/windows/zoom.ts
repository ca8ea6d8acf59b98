/** The browser's own steps. */
const STEPS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];

export function zoomFactor(now: number, step: "in" | "out" | "reset"): number {
  if (step === "reset") return 1;
  const next =
    step === "in" ? STEPS.find((each) => each > now) : STEPS.findLast((each) => each < now);
  return next ?? now;
}
