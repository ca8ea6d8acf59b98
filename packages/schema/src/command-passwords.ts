/** A text without any of them holds no password that this file knows. */
export const PASSWORD_BEGINNINGS = [
  ":5432:",
  "_auth=",
  'auth\\\\*":',
  "aws configure ",
  "clickhouse",
  "cqlsh ",
  "curl ",
  "docker login ",
  "helm registry login ",
  "machine\\s[^]{1,200}login",
  "mariadb",
  "mongo",
  "mysql",
  "password=",
  "podman login ",
  "redis-cli ",
  "sqlcmd ",
  "sshpass ",
  "valkey-cli ",
];

/** What may stand between a program and its password, on several lines too. No other command begins in it. */
const ARGUMENTS = String.raw` (?:(?:[^\n;|&\\\`]|&(?!&)|\\[^]){0,300}\s)?`;
const QUOTE = String.raw`\\*["']?`;
/** Between two words of a file, whose next line may begin with its number or the mark of a patch. */
const GAP = String.raw`(?:\s|\\n)[\s+-]{0,20}(?:\d{1,6}[→:|\t]\s{0,20})?`;
const WORD = String.raw`[^\s\\]{1,200}`;
const BEFORE_PASSWORD = [
  String.raw`\baws configure set${ARGUMENTS}aws_secret_access_key ${QUOTE}`,
  String.raw`\bcurl${ARGUMENTS}(?:-[a-zA-Z]{0,4}u|--user(?=[ =]))[ =]?${QUOTE}[^\s:"'\\]{1,100}:`,
  String.raw`\b(?:mysql|mariadb)[a-z-]{0,20}${ARGUMENTS}-p${QUOTE}`,
  String.raw`\b(?:mongo|clickhouse)[a-z-]{0,20}${ARGUMENTS}--password (?!-)${QUOTE}`,
  String.raw`\b(?:mongo(?:sh|dump|restore|export|import)|cqlsh)${ARGUMENTS}-p (?!-)${QUOTE}`,
  String.raw`\b(?:redis|valkey)-cli${ARGUMENTS}(?:-a|--pass) ${QUOTE}`,
  String.raw`\bsqlcmd${ARGUMENTS}-P ?(?!-)${QUOTE}`,
  String.raw`\b(?:PGPASSWORD|MYSQL_PWD|REDISCLI_AUTH)=${QUOTE}`,
  String.raw`\b(?:docker|podman|helm registry) login${ARGUMENTS}(?:-p|--password(?=[ =]))[ =]?(?!-)${QUOTE}`,
  String.raw`\s--[\w-]{0,30}password=${QUOTE}(?![A-Z_]+\b)`,
  String.raw`\bsshpass -p ?${QUOTE}`,
  String.raw`\b(?:PASSWORD|IDENTIFIED BY) '`,
  // .npmrc, and Docker's settings: a name and its password in base64
  String.raw`(?:\b_auth=|"auth\\*":\s*)${QUOTE}(?=[A-Za-z+/]{0,40}[\d=])(?=[\w+/=]{12})`,
  // .pgpass, after the name of a host
  String.raw`:5432:[\w*-]{1,60}:[\w*-]{1,60}:`,
  // .netrc
  String.raw`\bmachine${GAP}${WORD}${GAP}login${GAP}${WORD}${GAP}password${GAP}`,
].join("|");
/** Neither a shell's variable nor a placeholder. */
const PASSWORD = String.raw`(?![$<{[….,;)*]|%s)[^\s"'\`\\]+`;
const PASSWORD_ARGUMENT = new RegExp(`(${BEFORE_PASSWORD})${PASSWORD}`, "g");

/** `curl -u ana:…`, `mysql -p…`, `machine a.test login ana password …`. */
export function withoutCommandPasswords(text: string): string {
  return text.replace(PASSWORD_ARGUMENT, "$1[REDACTED_VALUE]");
}
