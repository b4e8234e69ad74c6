import { hasMembers, isRecord, isText } from "@quillmoor/encoding/value-rules";

export interface Connector {
  readonly id: string;
  readonly hostId: string;
  readonly server: string;
  readonly title: string;
  /** Absent for a connector that the person set up. */
  readonly kind?: "managed";
}

/** Which of a host's connectors are in use somewhere. */
interface ConnectorSelection {
  readonly scopeId: string;
  readonly hostId: string;
  readonly connectorIds: readonly string[];
}

export interface ConnectorConfiguration {
  readonly version: 1;
  readonly connectors: readonly Connector[];
  readonly selections: readonly ConnectorSelection[];
}

export const emptyConnectorConfiguration: ConnectorConfiguration = { version: 1, connectors: [], selections: [] };

/** Checks a configuration from outside; the first fault is the one that it tells. */
export function parseConnectorConfiguration(input: unknown): ConnectorConfiguration {
  if (!isRecord(input) || !hasMembers(input, [], ["version", "connectors", "selections"])) throw invalid();
  if (input.version !== 1 || !isList(input.connectors, 128) || !isList(input.selections, 4096)) throw invalid();
  // `map` would pass over the holes of a list.
  const connectors = Array.from(input.connectors, parseConnector);
  if (
    hasDuplicates(connectors.map(({ id }) => id)) ||
    hasDuplicates(connectors.map(({ hostId, kind, server }) => JSON.stringify([hostId, kind, server])))
  ) {
    throw new TypeError("Duplicate Connector configuration");
  }
  const hosts = new Map(connectors.map(({ id, hostId }) => [id, hostId]));
  const selections = Array.from(input.selections, (selection) => parseSelection(selection, hosts));
  if (hasDuplicates(selections.map(({ hostId, scopeId }) => JSON.stringify([hostId, scopeId])))) {
    throw new TypeError("Duplicate Connector selection");
  }
  return { version: 1, connectors, selections };
}

function parseConnector(input: unknown): Connector {
  if (!isRecord(input) || !hasMembers(input, [], ["id", "hostId", "server", "title", "kind"])) throw invalid();
  const { kind } = input;
  if (kind !== undefined && kind !== "managed") throw new TypeError("Invalid Connector kind");
  return {
    id: identity(input.id),
    hostId: identity(input.hostId),
    server: identity(input.server),
    title: identity(input.title),
    ...(kind && { kind }),
  };
}

/** @param hosts the host of each connector */
function parseSelection(input: unknown, hosts: ReadonlyMap<string, string>): ConnectorSelection {
  if (!isRecord(input) || !hasMembers(input, [], ["scopeId", "hostId", "connectorIds"])) throw invalid();
  if (!isList(input.connectorIds, 128)) throw new TypeError("Invalid Connector selection");
  const hostId = identity(input.hostId);
  const connectorIds = Array.from(input.connectorIds, identity);
  if (hasDuplicates(connectorIds) || connectorIds.some((id) => hosts.get(id) !== hostId)) {
    throw new TypeError("Foreign Connector selection");
  }
  return { scopeId: identity(input.scopeId), hostId, connectorIds };
}

function identity(value: unknown): string {
  if (!isText(value, { max: 512, blank: false })) throw new TypeError("Invalid Connector identity");
  return value;
}

function isList(value: unknown, max: number): value is unknown[] {
  return Array.isArray(value) && value.length <= max;
}

function hasDuplicates(texts: readonly string[]): boolean {
  return new Set(texts).size !== texts.length;
}

function invalid(): TypeError {
  return new TypeError("Invalid Connector configuration");
}
