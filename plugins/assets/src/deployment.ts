/** `host` is also the name under which an account's GitHub connection is stored. */
export const GITHUB = {
  host: "github.com",
  api: "https://api.github.com",
  noReplyDomain: "users.noreply.github.com",
} as const;

/** The public E2B service. Credentials for any other origins are custom ones. */
export const E2B_ORIGINS = {
  api: "https://api.e2b.app",
  sandbox: "https://sandbox.e2b.app",
} as const;

/** Bound into every value that the vault seals: with another label, no stored row opens again. */
export const VAULT_LABELS = { vault: "quillmoor-vault", kind: "sealed-value" } as const;

/** Bound into git grants and the authority values beside them; whoever opens a grant uses the same labels. */
export const GIT_GRANT_LABELS = {
  principal: "quillmoor-git-grant-principal",
  actor: "quillmoor-git-grant-actor",
} as const;
