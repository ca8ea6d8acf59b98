import { assistantFor } from "./assistant-for.ts";
import { knowledgeFor } from "./knowledge-for.ts";
import { noteFor } from "./note-for.ts";
import { SCRIPTED_KEY, ScriptedModel } from "./scripted-model.ts";

const model = new ScriptedModel(
  (request) =>
    assistantFor(request) ?? noteFor(request) ?? knowledgeFor(request) ?? { text: ["Done."] },
);
const url = await model.start(Number(process.env.PORT ?? 51_900));

console.log(`The scripted model answers. Start Quillmere with it:

export QUILLMERE_ANTHROPIC_URL=${url} QUILLMERE_ANTHROPIC_API_KEY=${SCRIPTED_KEY}`);

process.once("SIGINT", () => {
  model.stop();
  process.exit();
});
