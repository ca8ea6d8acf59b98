import type { ConversationInput } from "./input.ts";
import { agentSays, call, personSays, result } from "./test-inputs.ts";

/**
 * A long conversation for measures: of ten things that happen four are words, three call a tool, one
 * of them to edit a file, and three hold results.
 */
export function madeConversation(count: number): ConversationInput[] {
  return Array.from({ length: count }, (_, place) => madeInput(place));
}

export function madeInput(place: number): ConversationInput {
  const code = `  const tide = tides.at(${place});\n  return tide ? describe(tide) : "";\n`;
  const file_path = `/home/sam/harbor/src/part-${place % 300}/view.ts`;
  const id = `call-${place}`;
  const answered = `call-${place - 1}`;
  const words = `The tide table of pier ${place} needs a second look. `.repeat(4);
  switch (place % 10) {
    case 0:
      return personSays(place, words);
    case 2:
      return agentSays(place, "", call(id, "Read", { file_path }));
    case 4:
      return agentSays(place, "", call(id, "Bash", { command: `npm test -- part-${place}` }));
    case 6: {
      const edit = { file_path, old_string: code, new_string: `${code}// ${place}\n` };
      return agentSays(place, "", call(id, "Edit", edit));
    }
    case 3:
      return agentSays(place, "", result(answered, code.repeat(12)));
    case 5:
    case 7:
      return agentSays(place, "", result(answered, code));
    default:
      return agentSays(place, words);
  }
}
