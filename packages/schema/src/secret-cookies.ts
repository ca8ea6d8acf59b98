/** A text without any of them holds no cookie, or a command that sends one. */
export const COOKIE_BEGINNINGS = [
  "Cookie\\W{1,12}[\\w.-]{1,100}=",
  "cookie\\W{1,12}[\\w.-]{1,100}=",
  "Cookie File",
  "curl ",
];

/** `Cookie: session=…; theme=dark`, in programs too, and `curl -b session=…`. */
const COOKIES = /(\bcookie\W{1,12}|\bcurl [^\n;|]{0,300}-b ?["']?)([\w.-]{1,100}=[^\n"'`\\]+)/gi;
/** What is shorter, has no digit or is put together by a program is no session. */
const VALUE = "(?=[^\\s;]{0,100}\\d)[^\\s;,<>{}()[\\]]{16,}";
const COOKIE = new RegExp(`((?<![\\w.-])(?!domain=|path=)[\\w.-]{1,100}=)${VALUE}`, "gi");
/** A line of the file that curl keeps them in. */
const KEPT_COOKIE = new RegExp(`(\\t(?:TRUE|FALSE)\\t\\d{1,12}\\t\\S{1,100}\\t)${VALUE}`, "g");

export function withoutCookies(text: string): string {
  return text
    .replace(
      COOKIES,
      (_, start: string, cookies: string) => start + cookies.replace(COOKIE, "$1[REDACTED_VALUE]"),
    )
    .replace(KEPT_COOKIE, "$1[REDACTED_VALUE]");
}
