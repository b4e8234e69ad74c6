/** Under which vault account a person's variables stand, for as long as `current` says so. */
export interface EnvironmentAccountSelection {
  readonly partition: string;
  current(): boolean;
}

/** An installation's own way from accounts to the vault accounts that keep their variables. */
export interface EnvironmentAccountMapping {
  /** `account` is an actor's scope. Without a generation, nothing can match. */
  forActor(account: string, actorGeneration: number | undefined): EnvironmentAccountSelection;
  forLogin(account: string): EnvironmentAccountSelection;
}
