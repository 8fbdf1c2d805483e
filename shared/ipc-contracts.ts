import type { z } from 'zod';
import { type RequestName, requests } from './contracts/index.ts';
import * as kinds from './contracts/kinds.ts';
import { invalidRequest } from './failure.ts';

type Requests = typeof requests;
type Contract<Name extends RequestName> = ReturnType<Requests[Name]['payload']>;

/** The payload as the page sends it; fields with a default may be absent. */
export type Payload<Name extends RequestName> = z.input<Contract<Name>>;

/** The checked payload that the handler receives. */
export type ValidPayload<Name extends RequestName> = z.output<Contract<Name>>;

export type Answer<Name extends RequestName> = Requests[Name]['answer'];

/** A handler for every request. */
export type Handlers = {
  [Name in RequestName]: (payload: ValidPayload<Name>) => Answer<Name> | Promise<Answer<Name>>;
};

const contracts = new Map<string, z.ZodType>(
  Object.entries(requests).map(([name, { payload }]) => [name, payload(kinds)]),
);

/** Checks a payload against the request's contract and returns it with defaults filled in. */
export function validateIpcPayload(name: string, payload: unknown): unknown {
  const value = payload || {};
  const contract = contracts.get(name);
  if (!contract) return value;
  const result = contract.safeParse(value);
  if (result.success) return result.data;
  throw invalidRequest(`Invalid payload for ${name}`);
}
