import type {
  LocalModelKey,
  LocalModelProvider,
  MemorySpend,
} from "@quillmere/schema/procedures/model-keys.ts";

export const LOCAL_PROVIDERS: readonly {
  value: LocalModelProvider;
  label: string;
  placeholder: string;
}[] = [
  { value: "anthropic", label: "Anthropic", placeholder: "sk-ant-..." },
  { value: "openai", label: "OpenAI", placeholder: "sk-..." },
];

export const LOCAL_KEY_PURPOSE =
  "Memory and Wendrel run on your own model key in Local. Capture and search work without one.";

export const providerLabel = (provider: LocalModelKey["provider"]): string =>
  LOCAL_PROVIDERS.find(({ value }) => value === provider)?.label ?? "A local model endpoint";

export const localKeyLine = ({ provider, hint }: LocalModelKey): string =>
  provider === "endpoint"
    ? providerLabel(provider)
    : `${providerLabel(provider)} key ending in ${hint ?? "????"}`;

/** Where a key comes from that cannot be removed here. */
export const localKeySourceLine = ({ source, variable }: LocalModelKey): string | undefined =>
  source === "environment"
    ? `Set by ${variable ?? "an environment variable"} where Quillmere started. It is used before any key saved here.`
    : undefined;

export function keyStorageSentence(platform: string): string {
  const place =
    platform === "darwin"
      ? "this Mac, in your login keychain"
      : "this computer, in a file only you can read";
  return `The key stays on ${place}. Quillmere shows only its last four characters.`;
}

export const OWN_MODEL =
  "To use a model that runs on this computer instead, set QUILLMERE_MODEL_URL where Quillmere starts to the address of its OpenAI-compatible server, and QUILLMERE_MODEL_NAME to the model's name.";

/** Small amounts have a third digit, so that they do not all read "$0.00". */
const spendUsd = (usd: number): string => `$${usd.toFixed(usd > 0 && usd < 0.1 ? 3 : 2)}`;

export const memorySpendLine = ({ todayUsd, monthUsd, limitUsd }: MemorySpend): string =>
  `${spendUsd(todayUsd)} today, ${spendUsd(monthUsd)} this month, up to ${spendUsd(limitUsd)} a day`;

export const memoryPausedLine = ({ limitUsd }: MemorySpend): string =>
  `Memory is paused: today's limit of ${spendUsd(limitUsd)} is reached. Sessions stay saved and searchable, and reading starts again tomorrow.`;

const MAX_LIMIT_USD = 1000;

/** The limit that a text names; undefined for a text that names none. */
export function dailyLimit(text: string): number | undefined {
  const usd = text.trim() === "" ? Number.NaN : Number(text);
  return usd >= 0 && usd <= MAX_LIMIT_USD ? usd : undefined;
}
