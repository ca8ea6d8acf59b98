/** They take a password among their arguments. */
export const PASSWORD_PROGRAMS = [
  "aws configure ",
  "curl ",
  "docker login ",
  "mysql",
  "mariadb",
  "sshpass ",
];

/** What may stand between a program and its password, on several lines too. */
const ARGUMENTS = String.raw` (?:(?:[^\n;|\\]|\\[^]){0,300}\s)?`;
const QUOTE = String.raw`\\*["']?`;
const BEFORE_PASSWORD = [
  String.raw`\baws configure set${ARGUMENTS}aws_secret_access_key ${QUOTE}`,
  String.raw`\bcurl${ARGUMENTS}(?:-[a-zA-Z]{0,4}u|--user(?=[ =]))[ =]?${QUOTE}[^\s:"'\\]{1,100}:`,
  String.raw`\b(?:mysql|mariadb)[a-z-]{0,20}${ARGUMENTS}-p${QUOTE}`,
  String.raw`\bdocker login${ARGUMENTS}-p ?${QUOTE}`,
  String.raw`\bsshpass -p ?${QUOTE}`,
].join("|");
/** Neither a shell's variable nor a placeholder. */
const PASSWORD = String.raw`(?![$<{[….,;)])[^\s"'\`\\]+`;
const PASSWORD_ARGUMENT = new RegExp(`(${BEFORE_PASSWORD})${PASSWORD}`, "g");

/** `curl -u ana:…`, `mysql -p…`, `sshpass -p …`. */
export function withoutCommandPasswords(text: string): string {
  return text.replace(PASSWORD_ARGUMENT, "$1[REDACTED_VALUE]");
}
