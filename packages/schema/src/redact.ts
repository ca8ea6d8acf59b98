import { PASSWORD_BEGINNINGS, withoutCommandPasswords } from "./command-passwords.ts";
import { COOKIE_BEGINNINGS, withoutCookies } from "./secret-cookies.ts";
import { TOKEN_BEGINNINGS, withoutTokens } from "./secret-tokens.ts";

const DEEPEST = 100;

/** How the names of secret variables end. */
const SECRET_END = "(?:KEY|TOKEN|SECRET|PASSWORD|_PASS|_PWD|KEY_BASE)";

const BEGINNINGS = [...TOKEN_BEGINNINGS, ...PASSWORD_BEGINNINGS, ...COOKIE_BEGINNINGS];
const isSmall = (beginning: string) => /^[a-z_]/.test(beginning);

/**
 * Most texts hold nothing secret: two looks decide. The first one skips most letters of a text, which it
 * could not if beginnings in small letters stood in it, too.
 */
const SUSPICIOUS = new RegExp(
  [
    ...BEGINNINGS.filter((beginning) => !isSmall(beginning)).map((word) => `(?<![A-Z])${word}`),
    "PRIVATE KEY|uthorization|AUTHORIZATION",
    "://(?:[^\\s/@:]{0,200}:[^\\s/@]{1,500}|[\\w-]{20,200})@",
    `${SECRET_END}(?:\\s*=|: )`,
  ].join("|"),
);
/** A written sign, such as "\\n", joins a word. */
const SUSPICIOUS_WORD = new RegExp(
  `\\b(?:[nrt]|u0026)?(?:${BEGINNINGS.filter(isSmall).join("|")})`,
);

/** A shorter value without a scheme before it may be a word. */
const SHORTEST_TOKEN = 16;

/** The header in a request, a shell command or a program, with the value it is given as a text. */
const AUTHORIZATION =
  /(authorization\\*["']?\s*[:=,]\s*\\*["'`]?)((?:[A-Za-z]+ +)?)([^\s"'`,;${}()<>[\]\\]{6,})/gi;
const SCHEMES = /^(?:bearer|basic|digest|token|apikey|negotiate) *$/i;

/** A name with its password, or a token alone. */
const CREDENTIALS =
  /:\/\/(?:[^\s/@:"'`<>]{0,200}:[^\s/"'`<>]{1,500}|(?=[\w-]{0,200}\d)[\w-]{20,200})@/g;

/** `NAME=value` and `NAME = "value"`, where the value is no expression. */
const ASSIGNMENT = new RegExp(
  String.raw`\b([A-Za-z0-9_]*${SECRET_END})(?:(\s*=(?:\s|\n[+-])*)(\\*["'])((?:(?!\3)[^\n]){12,}?)\3|=(?!=)([^\s"'\`$(){}<>;&|,[\]\\]{12,}))`,
  "g",
);
const SHELL_VALUE = /\$[A-Za-z_{(]/;

/** A line of a settings file: its value goes to the end, whatever signs it has. */
const SETTING = new RegExp(
  String.raw`^([ \t+-]*(?:\d+[→:|\t] *)?(?:export[ \t]+)?[A-Za-z0-9_]*${SECRET_END}(?:=|:[ \t]+))([^\s"'\`$({[<=][^\s"'\`]{11,})(?=[ \t\r]*$)`,
  "gm",
);
const CALL = /^[A-Za-z_][\w.]*\(.*\)[,;]?$/;
const EXPRESSION = /^[A-Za-z_]\w*(?:\??\.[A-Za-z_]\w*)+[,;)]*$/;

/**
 * A field of a settings file, an object or a request's headers, in any spelling: `"password": "…"`,
 * `aws_secret_access_key = …`, `x-api-key: …`, `--password …`. In an ARN a colon stands before the word, too.
 */
const FIELD =
  /((?<!:)(?:pass(?:w(?:or)?d|(?<![a-z]pass)(?=["']? ?[:=] ?["']))|secret(?:_key_base)?|token|(?:api|access|auth)[-_]?key)(?:(?:\\*["'])?[ \t]*[:=][ \t]*|(?<=\s--[\w-]{1,40}) +))(?:(\\*["'])([^\s"'\\]{6,})\2|([^\s"'`\\(){}<>[\];,&|]{8,})(?=$|[\s"'\\&]))/gim;
const ADDRESS_OR_COLOUR = /^https?:|^#[\da-f]{3,8}$/i;
/** The same for a value that is told apart from its name, which may be a question. */
const SECRET_NAME =
  /(?:passw(?:or)?d|(?<![a-z])pass|secret(?:_key_base)?|token|(?:api|access|auth)[-_ ]?key)\W*$/i;
const HEADER_NAME = /^(?:(?:proxy-)?authorization|(?:set-)?cookie)$/i;
/** Names in programs have digits at their end, if at all. */
const NAME = /^[A-Za-z_$]+\d{0,3}$/;

const KEY_BEGINS = /-----BEGIN [A-Z ]*PRIVATE KEY(?: BLOCK)?-----/;
const KEY_ENDS = /-----END [A-Z ]*PRIVATE KEY(?: BLOCK)?-----/;
const KEY_LINE =
  /^[ +-]?\s*(?:\d+[→:|\t]\s*)?["'`]?[A-Za-z0-9+/=]{16,}(?:\\n)?["'`,+\s]*$|^[ +-]?[\w-]+: |^[ +-]?\s*$/;

/** The text without its secrets. It keeps its lines, so that a patch still agrees with its header. */
export function redacted(text: string): string {
  const isSuspicious = SUSPICIOUS.test(text) || SUSPICIOUS_WORD.test(text);
  const safe = isSuspicious ? withoutPlainSecrets(text) : text;
  return safe.replace(FIELD, hiddenField);
}

/** Those that tell themselves by how they begin, or by a name in capitals. */
function withoutPlainSecrets(text: string): string {
  const withoutHeaders = withoutKeys(text)
    .replace(CREDENTIALS, "://[REDACTED]@")
    .replace(AUTHORIZATION, hiddenHeader);
  return withoutCookies(withoutCommandPasswords(withoutTokens(withoutHeaders)))
    .replace(SETTING, hiddenSetting)
    .replace(ASSIGNMENT, hiddenValue);
}

/**
 * A value without the secrets in its texts; names of fields are left out. What is nested deeper than
 * any agent's work goes: whoever walks through it later would run out of stack.
 */
export function redactedDeep<Value>(value: Value, depth?: number): Value;
export function redactedDeep(value: unknown, depth = 0): unknown {
  if (typeof value === "string") return redacted(value);
  if (typeof value !== "object" || value === null) return value;
  if (depth === DEEPEST) return null;
  if (Array.isArray(value)) return value.map((inner) => redactedDeep(inner, depth + 1));
  return Object.fromEntries(
    Object.entries(value).map(([name, inner]) => [
      name,
      typeof inner === "string" ? redactedField(name, inner) : redactedDeep(inner, depth + 1),
    ]),
  );
}

function redactedField(name: string, value: string): string {
  if (SECRET_NAME.test(name) && looksSecret(value)) return "[REDACTED_VALUE]";
  // The value of a header says only behind its name what it is.
  return HEADER_NAME.test(name)
    ? redacted(`${name}: ${value}`).slice(name.length + 2)
    : redacted(value);
}

/** Lines of one text, such as a hunk's: a secret may reach over several. */
export function redactedLines(lines: string[]): string[] {
  const text = lines.join("\n");
  const safe = redacted(text);
  return safe === text ? lines : safe.split("\n");
}

function hiddenHeader(whole: string, start: string, scheme: string, value: string): string {
  if (scheme && !SCHEMES.test(scheme)) return whole;
  const isSecret = scheme !== "" || value.length >= SHORTEST_TOKEN || /\d/.test(value);
  return isSecret && !value.startsWith("[REDACTED") ? `${start}[REDACTED_TOKEN]` : whole;
}

function hiddenSetting(whole: string, start: string, value: string): string {
  const isName = start.trimEnd().endsWith(":") && NAME.test(value.replace(/[,;]$/, ""));
  return isLiteral(value) && !isName ? `${start}[REDACTED_VALUE]` : whole;
}

function hiddenValue(
  whole: string,
  name: string,
  equals = "=",
  quote = "",
  quoted?: string,
  bare?: string,
): string {
  const isSecret = quoted
    ? !quoted.startsWith("[REDACTED") && (quote.endsWith("'") || !SHELL_VALUE.test(quoted))
    : isLiteral(bare ?? "");
  return isSecret ? `${name}${equals}${quote}[REDACTED_VALUE]${quote}` : whole;
}

function hiddenField(
  whole: string,
  start: string,
  quote = "",
  quoted?: string,
  bare?: string,
): string {
  const value = quoted ?? bare ?? "";
  // A shell writes no name of a variable behind one in capitals.
  const isName = bare && NAME.test(bare) && !/[A-Z]=$/.test(start);
  const isSecret = looksSecret(value) && !isName;
  return isSecret ? `${start}${quote}[REDACTED_VALUE]${quote}` : whole;
}

function looksSecret(value: string): boolean {
  return (
    /^(?=.*[A-Za-z])(?=.*[\d!@#%^*])\S{6,}$/.test(value) &&
    isLiteral(value) &&
    !ADDRESS_OR_COLOUR.test(value)
  );
}

function isLiteral(value: string): boolean {
  return !value.startsWith("[REDACTED") && !EXPRESSION.test(value) && !CALL.test(value);
}

function withoutKeys(text: string): string {
  if (!KEY_BEGINS.test(text)) return text;
  const lines = text.split("\n");
  let isInside = false;
  return lines
    .map((line, index) => {
      if (KEY_BEGINS.test(line)) {
        isInside = !KEY_ENDS.test(line);
        return keyOnOneLine(line);
      }
      if (KEY_ENDS.test(line)) isInside = false;
      else if (isInside && !endsLater(lines, index) && !KEY_LINE.test(line)) isInside = false;
      return isInside ? `${/^[ +-]/.exec(line)?.[0] ?? ""}[REDACTED_PRIVATE_KEY]` : line;
    })
    .join("\n");
}

function endsLater(lines: string[], index: number): boolean {
  return lines.slice(index, index + 200).some((line) => KEY_ENDS.test(line));
}

/** A key inside a JSON text, its line breaks written as "\\n". It may be cut off. */
function keyOnOneLine(line: string): string {
  return line
    .replace(
      /(-----BEGIN [A-Z ]*PRIVATE KEY(?: BLOCK)?-----).*?(-----END )/g,
      "$1[REDACTED_PRIVATE_KEY]$2",
    )
    .replace(
      /(-----BEGIN [A-Z ]*PRIVATE KEY(?: BLOCK)?-----)(?:\\+[nr]|[A-Za-z0-9+/=]){16,}/g,
      "$1[REDACTED_PRIVATE_KEY]",
    );
}
