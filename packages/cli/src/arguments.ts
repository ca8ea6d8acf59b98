interface Form<Flag extends string, Setting extends string> {
  /** The command, as a person types it: "team sharing". */
  verb: string;
  /** The plain values, by name. Those in brackets may be left out. */
  values?: readonly string[];
  flags?: readonly Flag[];
  /** Options with a value. */
  settings?: readonly Setting[];
  /** The values are free text: they are the last words, whatever these look like. */
  isFreeText?: boolean;
}

interface Arguments<Flag extends string, Setting extends string> {
  values: string[];
  flags: ReadonlySet<Flag>;
  settings: Partial<Record<Setting, string>>;
}

/** Why the word behind a verb with commands of its own leads nowhere. */
export function unknownWord(verb: string, word: string | undefined): Error {
  const wrong = word === undefined ? "needs one word more" : `does not know "${word}"`;
  return new Error(`quillmere ${verb} ${wrong}. ${helpFor(verb)}`);
}

function helpFor(verb: string): string {
  return `Run quillmere help ${verb.split(" ")[0]}.`;
}

/** Reads what stands behind a verb. Refuses, in words for the person, what the verb does not know. */
export function readArguments<Flag extends string = never, Setting extends string = never>(
  args: readonly string[],
  form: Form<Flag, Setting>,
): Arguments<Flag, Setting> {
  const { verb, values: names = [], isFreeText = false } = form;
  const help = helpFor(verb);
  const values = isFreeText ? args.slice(-names.length) : [];
  const words = isFreeText ? args.slice(0, -names.length) : [...args];
  const flags = new Set<Flag>();
  const settings: Partial<Record<Setting, string>> = {};
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    const name = word.startsWith("--") ? word.slice(2) : undefined;
    const flag = form.flags?.find((known) => known === name);
    const setting = form.settings?.find((known) => known === name);
    if (flag) flags.add(flag);
    else if (setting) {
      const value = words.shift();
      if (value === undefined) throw new Error(`${word} needs a value. ${help}`);
      settings[setting] = value;
    } else if (word.startsWith("-") && word !== "-") {
      throw new Error(`Unknown option ${word}. ${help}`);
    } else values.push(word);
  }
  const needed = names.filter((name) => !name.startsWith("["));
  const missing = needed[values.length];
  if (missing) throw new Error(`quillmere ${verb} needs ${missing}. ${help}`);
  if (values.length > names.length) {
    throw new Error(`quillmere ${verb} does not take "${values.at(-1)}". ${help}`);
  }
  return { values, flags, settings };
}
