/** What may stand between a program and its password, on several lines too. No other command begins in it. */
const ARGUMENTS = String.raw` (?:(?:[^\n;|&\\\`]|&(?!&)|\\[^]){0,300}\s)?`;
const QUOTE = String.raw`\\*["']?`;
/** Between two words of a file, whose next line may begin with its number or the mark of a patch. */
const GAP = String.raw`(?:\s|\\n)[\s+-]{0,20}(?:\d{1,6}[→:|\t]\s{0,20})?`;
const WORD = String.raw`[^\s\\]{1,200}`;

/** What stands before a password. Each form has the words by which a text with it is told at a glance. */
const FORMS: readonly (readonly [beginnings: string, before: string])[] = [
  ["aws configure ", String.raw`\baws configure set${ARGUMENTS}aws_secret_access_key ${QUOTE}`],
  [
    "curl ",
    String.raw`\bcurl${ARGUMENTS}(?:-[a-zA-Z]{0,4}u|--user(?=[ =]))[ =]?${QUOTE}[^\s:"'\\]{1,100}:`,
  ],
  ["mysql|mariadb", String.raw`\b(?:mysql|mariadb)[a-z-]{0,20}${ARGUMENTS}-p${QUOTE}`],
  [
    "mongo|clickhouse",
    String.raw`\b(?:mongo|clickhouse)[a-z-]{0,20}${ARGUMENTS}--password (?!-)${QUOTE}`,
  ],
  [
    "mongo|cqlsh ",
    String.raw`\b(?:mongo(?:sh|dump|restore|export|import)|cqlsh)${ARGUMENTS}-p (?!-)${QUOTE}`,
  ],
  ["redis-cli |valkey-cli ", String.raw`\b(?:redis|valkey)-cli${ARGUMENTS}(?:-a|--pass) ${QUOTE}`],
  ["sqlcmd ", String.raw`\bsqlcmd${ARGUMENTS}-P ?(?!-)${QUOTE}`],
  [
    "PGPASSWORD=|MYSQL_PWD=|REDISCLI_AUTH=",
    String.raw`\b(?:PGPASSWORD|MYSQL_PWD|REDISCLI_AUTH)=${QUOTE}`,
  ],
  [
    "docker login |podman login |helm registry login ",
    String.raw`\b(?:docker|podman|helm registry) login${ARGUMENTS}(?:-p|--password(?=[ =]))[ =]?(?!-)${QUOTE}`,
  ],
  ["password=", String.raw`\s--[\w-]{0,30}password=${QUOTE}(?![A-Z_]+\b)`],
  ["sshpass ", String.raw`\bsshpass -p ?${QUOTE}`],
  ["PASSWORD '|IDENTIFIED BY '", String.raw`\b(?:PASSWORD|IDENTIFIED BY) '`],
  // .npmrc, and Docker's settings: a name and its password in base64
  [
    String.raw`_auth=|auth\\*":`,
    String.raw`(?:\b_auth=|"auth\\*":\s*)${QUOTE}(?=[A-Za-z+/]{0,40}[\d=])(?=[\w+/=]{12})`,
  ],
  // .pgpass, after the name of a host
  [":5432:", String.raw`:5432:[\w*-]{1,60}:[\w*-]{1,60}:`],
  // .netrc
  [
    String.raw`machine\s[^]{1,200}login`,
    String.raw`\bmachine${GAP}${WORD}${GAP}login${GAP}${WORD}${GAP}password${GAP}`,
  ],
];

/** A text without any of them holds no password that this file knows. */
export const PASSWORD_BEGINNINGS = FORMS.flatMap(([beginnings]) => beginnings.split("|"));
/** Neither a shell's variable nor a placeholder. */
const PASSWORD = String.raw`(?![$<{[….,;)*]|%s)[^\s"'\`\\]+`;
const BEFORE_PASSWORD = FORMS.map(([, before]) => before).join("|");
const PASSWORD_ARGUMENT = new RegExp(`(${BEFORE_PASSWORD})${PASSWORD}`, "g");

/** `curl -u ana:…`, `mysql -p…`, `machine a.test login ana password …`. */
export function withoutCommandPasswords(text: string): string {
  return text.replace(PASSWORD_ARGUMENT, "$1[REDACTED_VALUE]");
}
