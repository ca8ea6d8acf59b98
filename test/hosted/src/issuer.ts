import { createHash, generateKeyPairSync, randomBytes, sign } from "node:crypto";
import { consentPage } from "./consent-page.ts";
import type { Directory } from "./directory.ts";

export const CLIENT_ID = "quillmere-test";
/** The real provider has a list of fixed ports. Tests run side by side, so here any port will do. */
const REDIRECT_URI = /^http:\/\/127\.0\.0\.1:\d+\/callback$/;
/** A client that was killed before it could store the new token comes back with the old one. */
const REPLACED_GRACE_MS = 30_000;
/** All issuers of a process share it: to make one takes longer than the rest of a service's start. */
const KEYS = generateKeyPairSync("rsa", { modulusLength: 2_048 });

/** Whom a sign-in is for, and the workspace that the person picked. */
export interface SignIn {
  id: string;
  userId: string;
  orgId: string | undefined;
}

interface PendingCode {
  signIn: SignIn;
  redirectUri: string;
  challenge: string;
}

/** The identity provider: OAuth 2.0 with PKCE, JSON Web Tokens, a key set and user info. */
export class Issuer {
  /** How long an access token lives. */
  tokenSeconds = 3_600;
  /** How many times somebody spent a refresh token. */
  refreshCount = 0;
  /** Off: an issuer that hands out the same refresh token again and again. */
  rotates = true;
  readonly #url: () => string;
  readonly #directory: Directory;
  readonly #now: () => number;
  readonly #keyId = randomBytes(4).toString("hex");
  readonly #codes = new Map<string, PendingCode>();
  readonly #refreshTokens = new Map<string, { signIn: SignIn; replacedAt?: number }>();
  readonly #accessTokens = new Map<string, { signIn: SignIn; expiresAtMs: number }>();
  readonly #ended = new Set<string>();

  constructor(url: () => string, directory: Directory, now: () => number) {
    this.#url = url;
    this.#directory = directory;
    this.#now = now;
  }

  async answer(request: Request): Promise<Response | undefined> {
    const { pathname, searchParams } = new URL(request.url);
    switch (`${request.method} ${pathname}`) {
      case "GET /oauth/authorize":
        return this.#askPerson(searchParams);
      case "POST /oauth/authorize":
        return this.#decide(new URLSearchParams(await request.text()));
      case "POST /oauth/token":
        return this.#issueTokens(new URLSearchParams(await request.text()));
      case "GET /oauth/userinfo":
        return this.#userInfo(request);
      case "GET /.well-known/jwks.json":
        return Response.json(this.keySet());
      default:
        return undefined;
    }
  }

  /** The sign-in is over for the provider and for the API alike. */
  endSignIns(userId: string): void {
    for (const { signIn } of this.#refreshTokens.values()) {
      if (signIn.userId === userId) this.#ended.add(signIn.id);
    }
  }

  /** The sign-in behind a bearer, while it is good. */
  signInOf(bearer: string): SignIn | undefined {
    const issued = this.#accessTokens.get(bearer);
    const isGood = issued && issued.expiresAtMs > this.#now() && !this.#ended.has(issued.signIn.id);
    return isGood ? issued.signIn : undefined;
  }

  #askPerson(query: URLSearchParams): Response {
    const problem = requestProblem(query);
    if (problem) return new Response(problem, { status: 400 });
    return new Response(consentPage(query, this.#directory), {
      headers: { "content-type": "text/html; charset=utf-8" },
    });
  }

  #decide(form: URLSearchParams): Response {
    const problem = requestProblem(form);
    if (problem) return new Response(problem, { status: 400 });
    const redirectUri = form.get("redirect_uri") ?? "";
    const answer = new URLSearchParams({ state: form.get("state") ?? "" });
    const person = this.#directory.person(form.get("person") ?? "");
    if (form.get("decision") === "allow" && person) {
      const code = randomBytes(16).toString("hex");
      const orgId = form.get(`workspace-${person.userId}`) || undefined;
      this.#codes.set(code, {
        signIn: { id: randomBytes(8).toString("hex"), userId: person.userId, orgId },
        redirectUri,
        challenge: form.get("code_challenge") ?? "",
      });
      answer.set("code", code);
    } else {
      answer.set("error", "access_denied");
    }
    return new Response(null, { status: 303, headers: { location: `${redirectUri}?${answer}` } });
  }

  #issueTokens(form: URLSearchParams): Response {
    const signIn =
      form.get("grant_type") === "refresh_token" ? this.#spendRefresh(form) : this.#spendCode(form);
    if (!signIn || this.#ended.has(signIn.id)) {
      return Response.json({ error: "invalid_grant" }, { status: 400 });
    }
    const tokens = this.issue(signIn, form.get("refresh_token") ?? undefined);
    return Response.json({
      access_token: tokens.accessToken,
      refresh_token: tokens.refreshToken,
      token_type: "Bearer",
      expires_in: this.tokenSeconds,
    });
  }

  /** New tokens for a sign-in, as after a person's consent or in place of a spent refresh token. */
  issue(signIn: SignIn, spent?: string): { accessToken: string; refreshToken: string } {
    const refreshToken = spent && !this.rotates ? spent : randomBytes(24).toString("base64url");
    if (refreshToken !== spent) this.#refreshTokens.set(refreshToken, { signIn });
    return { accessToken: this.#accessToken(signIn), refreshToken };
  }

  keySet() {
    const key = KEYS.publicKey.export({ format: "jwk" });
    return { keys: [{ ...key, kid: this.#keyId, use: "sig", alg: "RS256" }] };
  }

  #spendCode(form: URLSearchParams): SignIn | undefined {
    const code = form.get("code") ?? "";
    const pending = this.#codes.get(code);
    this.#codes.delete(code);
    const challenge = createHash("sha256")
      .update(form.get("code_verifier") ?? "")
      .digest("base64url");
    const fits =
      pending?.redirectUri === form.get("redirect_uri") && pending.challenge === challenge;
    return fits ? pending.signIn : undefined;
  }

  #spendRefresh(form: URLSearchParams): SignIn | undefined {
    const known = this.#refreshTokens.get(form.get("refresh_token") ?? "");
    if (!known) return undefined;
    this.refreshCount += 1;
    if (!this.rotates) return known.signIn;
    known.replacedAt ??= this.#now();
    return this.#now() - known.replacedAt <= REPLACED_GRACE_MS ? known.signIn : undefined;
  }

  #accessToken(signIn: SignIn): string {
    const seconds = Math.floor(this.#now() / 1_000);
    const head = encode({ alg: "RS256", typ: "JWT", kid: this.#keyId });
    const body = encode({
      iss: this.#url(),
      sub: signIn.userId,
      sid: signIn.id,
      org_id: signIn.orgId,
      iat: seconds,
      exp: seconds + this.tokenSeconds,
      // Two tokens of one second must differ.
      jti: randomBytes(8).toString("hex"),
    });
    const signature = sign("RSA-SHA256", Buffer.from(`${head}.${body}`), KEYS.privateKey);
    const token = `${head}.${body}.${signature.toString("base64url")}`;
    const expiresAtMs = (seconds + this.tokenSeconds) * 1_000;
    this.#accessTokens.set(token, { signIn, expiresAtMs });
    return token;
  }

  #userInfo(request: Request): Response {
    const bearer = request.headers.get("authorization")?.replace(/^Bearer /, "") ?? "";
    const person = this.#directory.person(this.signInOf(bearer)?.userId ?? "");
    if (!person) return Response.json({ error: "invalid_token" }, { status: 401 });
    return Response.json({ sub: person.userId, name: person.name, email: person.email });
  }
}

function requestProblem(request: URLSearchParams): string | undefined {
  if (request.get("client_id") !== CLIENT_ID) return "This app is not known here.";
  if (!REDIRECT_URI.test(request.get("redirect_uri") ?? "")) {
    return "This app may not send people to that address.";
  }
  const hasChallenge =
    request.get("code_challenge") && request.get("code_challenge_method") === "S256";
  return hasChallenge ? undefined : "This app must prove itself with a code challenge.";
}

function encode(part: Record<string, unknown>): string {
  return Buffer.from(JSON.stringify(part)).toString("base64url");
}
