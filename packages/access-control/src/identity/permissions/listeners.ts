type Listener<Arguments extends unknown[]> = (...values: Arguments) => void;

/** Adds a listener and returns the function that removes it again. */
export function subscribe<Member>(listeners: Set<Member>, listener: Member): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

/**
 * Calls every listener in turn. Observers have no say in what they observe, so a failure stops neither the
 * others nor the caller; the warning must hold nothing about the person or the change.
 */
export function notify<Arguments extends unknown[]>(
  listeners: Iterable<Listener<Arguments>>,
  values: Arguments,
  warning?: string,
): void {
  // A copy, so that a listener that comes or goes meanwhile doesn't change this notification.
  for (const listener of [...listeners]) {
    try {
      listener(...values);
    } catch {
      if (warning) console.warn(warning);
    }
  }
}
