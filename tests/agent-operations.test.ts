/*
 * Checks that two descriptions of the same tools fit together: input that a tool's own schema
 * accepts must become an operation that `CanvasOperation` accepts too. `invent` makes random
 * values from the JSON form of the schema, the Zod schema sorts out those that break further
 * rules, and the rest go through `toolCallToOperation`.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { getNewAgentAISDKTools } from '../server/new-agent/tools/tool-contract.ts';
import { toolCallToOperation } from '../src/agents/tools/tool-operation.ts';
import { CanvasOperation } from '../src/document/transactions/transaction-schema.ts';
import { createRandom, type Random } from './kit/random.ts';

type Schema = z.core.JSONSchema.JSONSchema;

/** Some value that fits the schema, but perhaps not the rules that JSON Schema has no words for. */
function invent(schema: Schema, random: Random): unknown {
  const options = schema.anyOf ?? schema.oneOf;
  if (options) return invent(random.pick(options) as Schema, random);
  // Compared with undefined, so that constants such as false, 0 or null are kept.
  if (schema.const !== undefined) return schema.const;
  if (schema.enum) return random.pick(schema.enum);
  switch (schema.type) {
    case 'object': {
      const fields = Object.entries(schema.properties ?? {}) as [string, Schema][];
      return Object.fromEntries(
        fields
          .filter(([name]) => schema.required?.includes(name) || random.chance(0.6))
          .map(([name, field]) => [name, invent(field, random)]),
      );
    }
    case 'array': {
      // With `minItems` 1, a draw of 2.7 gives 1 + 2 = 3 items. An upper limit is not looked at
      // here.
      const length = (schema.minItems ?? 0) + Math.floor(random.between(0, 3));
      return Array.from({ length }, () => invent(schema.items as Schema, random));
    }
    case 'string':
      // 'constructor' and '__proto__' exist on ordinary objects, so a careless lookup by id would
      // find something. The empty string is left out where a minimum length is set.
      return random.pick([
        'hero',
        'constructor',
        '__proto__',
        '7',
        ...(schema.minLength ? [] : ['']),
      ]);
    case 'number':
      return random.pick([0, -3, 2.5, 1e6]);
    case 'boolean':
      return random.chance(0.5);
    default:
      // Fails loudly on a kind of schema it does not know, so a new one cannot go untested
      // unnoticed.
      throw new Error(`Nothing to invent for ${JSON.stringify(schema)}`);
  }
}

test.each([
  ...(['createNodes', 'updateNodes', 'connectNodes', 'disconnectNodes'] as const),
  ...(['deleteNodes', 'queueNodes'] as const),
])('whatever the assistant may ask of %s, the canvas understands', (name) => {
  const { inputSchema } = getNewAgentAISDKTools()[name];
  // Describes what may be sent, before defaults and transformations have been applied.
  const schema = z.toJSONSchema(inputSchema, { io: 'input' });
  const random = createRandom(7);
  const inputs = Array.from({ length: 500 }, () => invent(schema, random));
  const accepted = inputs.filter((input) => inputSchema.safeParse(input).success);
  // If nearly all inputs were refused, the loop below would prove little or nothing. More than 100
  // of 500 must remain.
  expect(accepted.length).toBeGreaterThan(100);
  for (const input of accepted) {
    const { error } = CanvasOperation.safeParse(toolCallToOperation(name, input));
    // On success there is no error, so its issues are undefined. Otherwise the message shows the
    // input that failed.
    expect(error?.issues, JSON.stringify(input)).toBeUndefined();
  }
});
