/*
 * Connects a GitHub account by its token in two steps: save proves the account and the e-mail
 * address and yields a credential with a signing key, and register then brings that key to GitHub.
 * Each call gets its own GithubSession, which holds the token and the check and sends every
 * request. The session turns HTTP and network failures into SandboxConfigurationError codes. Save
 * lets them through or renames them, while register turns two of them into a registration state,
 * so the credential survives.
 */
import { readBody } from "@quillmoor/encoding/read-body";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { GITHUB } from "../deployment.ts";
import { SandboxConfigurationError } from "../sandbox-configuration-error.ts";
import type { GitSigningCredential, GitVaultCredential } from "../vault/git-credential.ts";
import type { GitConnectionCheck, GitTokenInput, GitTokenProvider } from "./git-connection-provider.ts";
import { generateGitSigningKey } from "./git-signing-key.ts";

/**
 * Runs anew for each request and covers the reading of the body too, so a search over 10 pages can
 * take longer in all.
 */
const TIMEOUT_MS = 8000;
/**
 * Also the mark by which a last page is known: one with fewer entries ends the list.
 */
const PAGE_SIZE = 100;
/**
 * Bounds a search to 10 pages of 100, which is 1000 entries.
 */
const MAX_PAGES = 10;
const MAX_PAGE_BYTES = 1024 * 1024;

/** Proves a token and an e-mail address to be the user's own, and registers the signing key, over GitHub's REST API. */
export function githubConnectionProvider(fetch: typeof globalThis.fetch = globalThis.fetch): GitTokenProvider {
  return {
    host: GITHUB.host,
    auth: "token",
    save: (input, previous, check) => save(new GithubSession(fetch, input.token, check), input, previous),
    register: (credential, check) => register(new GithubSession(fetch, credential.token, check), credential),
  };
}

/**
 * Proves first and builds last: a key is generated after the login and the address have passed,
 * and when there is none to keep. The name is taken over as given, without proof.
 */
async function save(
  github: GithubSession,
  { username, name, email, token }: GitTokenInput,
  previous: GitVaultCredential | null,
): Promise<GitVaultCredential> {
  const account = await github.request("/user");
  if (!isAccount(account) || !sameText(account.login, username))
    throw new SandboxConfigurationError("github_account_mismatch");
  const { login, id } = account;
  // GitHub's no-reply address contains the id and login just read, so it proves itself. Any other
  // address must be in the account's list as verified.
  if (!sameText(email, `${id}+${login}@${GITHUB.noReplyDomain}`)) await requireVerifiedEmail(github, email);
  // Stored as text, so the comparison with the previous identity needs text as well.
  const accountId = String(id);
  // The id decides, not the login, which can be renamed. With another account the old key is
  // dropped and a new one made.
  const kept = previous?.identity.accountId === accountId ? previous.signing : null;
  return {
    identity: { username: login, name, email, accountId },
    token,
    signing: kept ?? generateGitSigningKey(),
  };
}

/**
 * An id beyond the safe integers is refused, since two such ids could round to the same number and
 * pass for one account.
 */
function isAccount(value: unknown): value is { login: string; id: number } {
  return isRecord(value) && typeof value.login === "string" && Number.isSafeInteger(value.id);
}

async function requireVerifiedEmail(github: GithubSession, email: string): Promise<void> {
  const { entry } = await verifiedEmails(github, email);
  if (entry === null) throw new SandboxConfigurationError("github_email_unverified");
}

async function verifiedEmails(github: GithubSession, email: string): Promise<ListSearch> {
  try {
    return await github.search(
      "/user/emails",
      (entry) => entry.verified === true && typeof entry.email === "string" && sameText(entry.email, email),
    );
  } catch (error) {
    // A 403 or 404 here means that the token may not read addresses, which gets a code of its own
    // and status 400 in place of 503. Other errors, such as an invalid token, pass unchanged.
    if (!isCode(error, "github_permission_required")) throw error;
    throw new SandboxConfigurationError("github_email_permission_required");
  }
}

async function register(github: GithubSession, credential: GitVaultCredential): Promise<GitVaultCredential> {
  const { signing } = credential;
  // There must be a signing key, so a credential without one is refused before any request.
  if (!signing) throw new SandboxConfigurationError("invalid");
  // The outcome replaces the registration state and the number, while the key pair and its
  // generation stay as they were.
  return { ...credential, signing: { ...signing, ...(await registerKey(github, signing)) } };
}

type Registration = Pick<GitSigningCredential, "registration" | "remoteKeyId">;

/** A key that GitHub doesn't take now is no failure: the user can register it later, or by hand. */
async function registerKey(github: GithubSession, signing: GitSigningCredential): Promise<Registration> {
  try {
    const { id } = await registeredKey(github, signing);
    // Covers a created key whose answer has no usable id. Thrown inside the try, it ends as
    // pending, and a later attempt can find the key in the list.
    if (!Number.isSafeInteger(id)) throw unavailable();
    return { registration: "registered", ...(id !== 0 && { remoteKeyId: id as number }) };
  } catch (error) {
    if (isCode(error, "github_permission_required")) return { registration: "manual_required" };
    if (isCode(error, "github_unavailable")) return { registration: "pending" };
    // A token found invalid or the error of a lapsed check still fails the whole call.
    throw error;
  }
}

/**
 * Looks before it adds, so calling it again after an unclear outcome finds the key that is already
 * there.
 */
async function registeredKey(
  github: GithubSession,
  { publicKey, generation }: GitSigningCredential,
): Promise<Record<string, unknown>> {
  const path = "/user/ssh_signing_keys";
  // Compares the whole text, type and base64 alike, so the key must be listed exactly as it was
  // generated.
  const { entry, complete } = await github.search(path, ({ key }) => key === publicKey);
  if (entry !== null) return entry;
  // The key may stand on a page beyond the last one read, so adding it now could be a duplicate.
  if (!complete) throw unavailable();
  const created = await github.request(path, { title: `Quillmoor Git signing ${generation}`, key: publicKey });
  // An answer of another shape becomes an empty record, whose missing id the caller treats as
  // unavailable.
  return isRecord(created) ? created : {};
}

interface ListSearch {
  /**
   * The first entry that matches, or null when none was seen.
   */
  readonly entry: Record<string, unknown> | null;
  /** Whether the list was read to its end. */
  readonly complete: boolean;
}

/** The requests of one update, one after another, each between two checks whether the update may go on. */
class GithubSession {
  readonly #check: GitConnectionCheck;
  readonly #fetch: typeof globalThis.fetch;
  readonly #headers: Readonly<Record<string, string>>;

  constructor(fetch: typeof globalThis.fetch, token: string, check: GitConnectionCheck) {
    this.#fetch = fetch;
    // Built once and sent with each request, so a session stays bound to one token.
    this.#headers = {
      authorization: `Bearer ${token}`,
      accept: "application/vnd.github+json",
      "x-github-api-version": "2026-03-10",
      "content-type": "application/json",
    };
    this.#check = check;
  }

  /** Sends a POST when there is something to send. */
  async request(path: string, body?: object): Promise<unknown> {
    // Stops a lapsed update before anything is sent. Further checks follow when the response
    // arrives and when its body has been read.
    this.#check();
    const response = await this.#received(() =>
      this.#fetch(`${GITHUB.api}${path}`, {
        headers: this.#headers,
        redirect: "error",
        signal: AbortSignal.timeout(TIMEOUT_MS),
        ...(body && { method: "POST", body: JSON.stringify(body) }),
      }),
    );
    // Stands outside #received, which would turn each refusal into github_unavailable and lose the
    // difference between a bad token and a missing permission.
    if (!response.ok) throw refusal(response.status);
    // Reading and parsing count as part of the request: a broken transfer or a text that isn't
    // JSON ends as unavailable.
    return this.#received(async () => {
      const body = await readBody(response, MAX_PAGE_BYTES);
      if (body === null) throw unavailable();
      return JSON.parse(await body.text());
    });
  }

  /** Looks through a list page by page, as far as needed. */
  async search(path: string, matches: (entry: Record<string, unknown>) => boolean): Promise<ListSearch> {
    for (let page = 1; page <= MAX_PAGES; page += 1) {
      const entries = await this.request(`${path}?per_page=${PAGE_SIZE}&page=${page}`);
      if (!Array.isArray(entries)) throw unavailable();
      const entry = entries.find((entry) => isRecord(entry) && matches(entry));
      // Complete is false because the search stops at the match. It has a meaning only when entry
      // is null.
      if (entry !== undefined) return { entry, complete: false };
      // A short page is the last. A list of exactly 200 entries takes a third, empty page to show
      // its end.
      if (entries.length < PAGE_SIZE) return { entry: null, complete: true };
    }
    // All 10 pages were full. Even a list of exactly 1000 entries counts as not read to its end.
    return { entry: null, complete: false };
  }

  /**
   * Runs one step of a request and checks afterwards whether it succeeded or failed, so the error
   * of the check takes precedence over both.
   */
  async #received<Received>(receive: () => Promise<Received>): Promise<Received> {
    let received: Received;
    try {
      received = await receive();
    } catch {
      // A conflict or a lapsed access says more than a failed request.
      this.#check();
      throw unavailable();
    }
    // Outside the try, so an error of the check isn't caught and turned into unavailable.
    this.#check();
    return received;
  }
}

function refusal(status: number): SandboxConfigurationError {
  if (status === 401) return new SandboxConfigurationError("github_token_invalid");
  // GitHub also answers 404 where a token lacks access, so both count as a missing permission.
  if (status === 403 || status === 404) return new SandboxConfigurationError("github_permission_required", 503);
  return unavailable();
}

function unavailable(): SandboxConfigurationError {
  return new SandboxConfigurationError("github_unavailable", 503);
}

function isCode(error: unknown, code: string): boolean {
  return error instanceof SandboxConfigurationError && error.code === code;
}

/**
 * Logins and addresses are compared without regard to case: "Ann" equals "ann".
 */
function sameText(left: string, right: string): boolean {
  return left.toLowerCase() === right.toLowerCase();
}
