import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.d.ts";

type Commands = ProtocolMapping.Commands;

export type Method = keyof Commands;
export type Params<Name extends Method> = Commands[Name]["paramsType"][0];
export type Answer<Name extends Method> = Commands[Name]["returnType"];
