import {
  type GitGrantScope,
  isActorAccount,
  personalGitGrantFields,
  validGitGrantScope,
} from "@quillmoor/execution-environment/git-grant-scope";
import type { GitAccountMode, PersonalGitGrant } from "../vault/git-grant.ts";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";

/** The scope that is admitted now for the execution of the claimed one, or nothing. */
type GitAdmissionReader = (claim: GitGrantScope) => unknown;

/** Seals git grants, but only for executions that are admitted both before and after the sealing. */
export class PersonalGitSealOwner {
  readonly admission: GitAdmissionReader;
  readonly accountMode: GitAccountMode;
  readonly authority: string;
  /** Null once the owner is closed. */
  #sign: ((scope: GitGrantScope) => PersonalGitGrant) | null;

  constructor(vault: ZavirariVadUziru, admission: GitAdmissionReader, accountMode: GitAccountMode = "actor") {
    this.admission = admission;
    this.accountMode = accountMode;
    this.authority = vault.personalGitAuthority(accountMode);
    this.#sign = (scope) => vault.sealPersonalGitGrant(scope);
  }

  seal(scope: unknown): PersonalGitGrant {
    const grant = this.#sealAdmitted(scope);
    if (grant === null) throw new Error("personal_git_execution_unavailable");
    return grant;
  }

  close(): void {
    this.#sign = null;
  }

  #sealAdmitted(scope: unknown): PersonalGitGrant | null {
    if (this.#sign === null || !validGitGrantScope(scope)) return null;
    const claim = personalGitGrantFields(scope);
    if (isActorAccount(claim.account) !== (this.accountMode === "actor")) return null;
    try {
      if (!this.#admits(claim)) return null;
      const grant = this.#sign(claim);
      return this.#admits(claim) ? grant : null;
    } catch {
      // A reader or a vault that fails admits nobody, and the caller may not learn why.
      return null;
    }
  }

  #admits(claim: GitGrantScope): boolean {
    const admitted = this.admission(claim);
    return validGitGrantScope(admitted) && JSON.stringify(personalGitGrantFields(admitted)) === JSON.stringify(claim);
  }
}
