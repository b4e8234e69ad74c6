/** Ends what the call began. */
export type Off = () => void;

/** True prevents what the event announces. */
export type Veto = boolean;

export interface Emits<Events> {
  on<Name extends keyof Events>(event: Name, listener: Events[Name]): Off;
}
