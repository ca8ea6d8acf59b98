/** Signs that stand in a token, behind its beginning. */
const WORD = "[\\w-]";
const BASE64 = "[\\w+/=-]";
/** A point at the end is the sentence's. */
const PARTS = "(?:[\\w-]|\\.\\b)";
const PATH = "[\\w/-]";
const CAPITALS = "[A-Z0-9]";
const HEX = "[0-9a-f]";
/** As addresses write base64. */
const ENCODED = "[\\w+/=%~-]";

/** A few letters behind a beginning are a name. */
const LEAST = 16;

/**
 * Tokens that tell themselves by how they begin, as their makers have published it. The whole token has so
 * many signs at least: more than `LEAST` where names in programs begin alike.
 */
const FORMS: readonly (readonly [
  maker: string,
  beginnings: string,
  least?: number,
  signs?: string,
])[] = [
  ["1Password", "ops_eyJ", 60, BASE64],
  ["age", "AGE-SECRET-KEY-1", 60],
  ["Alibaba Cloud", "LTAI"],
  ["Amazon", "X-Amz-Signature= Signature=", 40, ENCODED],
  ["Amazon", "AKIA ASIA", LEAST, CAPITALS],
  ["Amazon Bedrock", "ABSK", 60, BASE64],
  ["Anthropic, OpenAI and others", "sk-"],
  ["Atlassian", "ATATT3 ATCTT3", 40, BASE64],
  ["Azure", "AccountKey= SharedAccessKey=", 40, BASE64],
  ["Azure", "sig=", 40, ENCODED],
  ["Brevo", "xkeysib- xsmtpsib-"],
  ["CircleCI", "CCIPAT_"],
  ["Databricks", "dapi", 36, HEX],
  ["DigitalOcean", "dop_v1_ doo_v1_ dor_v1_"],
  ["Discord", "discord.com/api/webhooks/ discordapp.com/api/webhooks/", 60, PATH],
  ["Docker", "dckr_pat_ dckr_oat_"],
  ["Doppler", "dp.pt. dp.st. dp.ct. dp.sa. dp.scim. dp.audit.", 30, PARTS],
  ["Figma", "figd_"],
  ["Fly", "fo1_ fm1_ fm2_", 40, BASE64],
  ["GitHub", "ghp_ gho_ ghu_ ghs_ ghr_ github_pat_", LEAST, PARTS],
  ["GitLab", "glpat- gldt- glrt- glrtr- glptt- glcbt- gloas- glsoat-", LEAST, PARTS],
  ["GitLab", "glagent- glft- glimt- glffct-"],
  ["Google", "AIza GOCSPX-"],
  ["Google", "ya29. 1//0 AQ.Ab", 40],
  ["Google", "X-Goog-Signature=", 40, ENCODED],
  ["Grafana", "glsa_ glc_", 40, BASE64],
  ["Groq", "gsk_", 40],
  ["Heroku", "HRKU-"],
  ["HubSpot", "pat-na1- pat-eu1-", 40],
  ["Hugging Face", "hf_ api_org_", 36],
  ["LangSmith", "lsv2_pt_ lsv2_sk_"],
  ["Linear", "lin_api_ lin_oauth_"],
  ["Meta", "EAAC EAAM", 100],
  ["Netlify", "nfp_", 40],
  ["New Relic", "NRAK-"],
  ["Notion", "ntn_ secret_", 46],
  ["npm", "npm_", LEAST, "[A-Za-z0-9]"],
  ["NVIDIA", "nvapi-", 40],
  ["Perplexity", "pplx-", 40],
  ["Pinecone", "pcsk_", 40],
  ["PlanetScale", "pscale_tkn_ pscale_pw_ pscale_oauth_", 32, PARTS],
  ["Postman", "PMAK-"],
  ["Pulumi", "pul-", 44, HEX],
  ["PyPI", "pypi-AgE"],
  ["Quillmere", "quillmere:team-key:", 27, "[\\w:-]"],
  ["Replicate", "r8_", 40],
  ["RubyGems", "rubygems_", 40],
  ["SendGrid", "SG.", 60, PARTS],
  ["Sentry", "sntrys_ sntryu_", 40, BASE64],
  ["Shopify", "shpat_ shpca_ shppa_ shpss_"],
  ["Slack", "xoxa- xoxb- xoxc- xoxd- xoxe- xoxp- xoxr- xoxs- xapp-"],
  ["Slack", "hooks.slack.com/services/ hooks.slack.com/workflows/", 40, PATH],
  ["SonarQube", "sqa_ sqp_ squ_", 44, HEX],
  ["Square", "sq0atp- sq0csp-"],
  ["Stripe", "sk_live_ sk_test_ rk_live_ rk_test_ whsec_"],
  ["Supabase", "sbp_ sb_secret_", 40],
  ["Tailscale", "tskey-"],
  ["Tavily", "tvly-", 30],
  ["Terraform", "atlasv1.", 60], // behind the name of a token
  ["Twilio", "SK", 34, HEX],
  ["Vault", "hvs. hvb. hvr.", 24],
  ["Vercel", "vcp_ vercel_blob_rw_", 40],
  ["xAI", "xai-", 40],
];

/** A text without any of them at the start of a word holds no token. */
export const TOKEN_BEGINNINGS = FORMS.flatMap(([, beginnings]) => beginnings.split(" "))
  .map(escaped)
  .concat("eyJ", ":AA", "LS0tLS1CRUdJTiB");
const TOKENS = FORMS.flatMap(([, beginnings, least = LEAST, signs = WORD]) =>
  beginnings
    .split(" ")
    .map((beginning) => `${escaped(beginning)}${signs}{${least - beginning.length},}`),
);
/** Three parts in base64, the first of which is an object. */
const WEB_TOKEN = "eyJ[\\w-]+\\.[\\w-]+\\.[\\w-]+";
/** Telegram's, with the number of a bot. */
const BOT_TOKEN = "\\d{8,12}:AA[\\w-]{30,}";
/** "-----BEGIN PRIVATE KEY", or another kind's, in base64, which may go on in lines of equal length. */
const ENCODED_KEY =
  "LS0tLS1CRUdJTiB(?:QUklW|SU0EgUFJJ|FQy|EU0Eg|PUEVO|FTkNS)[\\w+/=]+(?:\\n[\\w+/=]{60,})*";

/** The start of a word: behind the mark of a patch's line, a written line break or a written "&", too. */
const START = "(?:(?<![A-Za-z0-9_]|[A-Za-z0-9_-]-)|(?<=\\\\(?:[nrt]|u0026)))";
const TOKEN = new RegExp(
  `${START}(?:${[...TOKENS, WEB_TOKEN, BOT_TOKEN, ENCODED_KEY].join("|")})`,
  "g",
);
/** Many names begin as tokens do: "sk-navigation-container". */
const NAME = /^[a-z]{1,15}(?:[_-][a-z]{1,15})+$/;

export function withoutTokens(text: string): string {
  return text.replace(TOKEN, (token) =>
    NAME.test(token) ? token : token.replace(/.+/g, "[REDACTED_TOKEN]"),
  );
}

function escaped(beginning: string): string {
  return beginning.replaceAll(".", "\\.");
}
