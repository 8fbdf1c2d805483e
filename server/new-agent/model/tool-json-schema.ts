import { type ZodType, z } from 'zod';

/**
 * Converts a schema to JSON Schema with only those keywords that all services behind the gateway
 * accept. Some refuse `oneOf`, `const` or an `enum` of numbers. The original schema still checks
 * the arguments of each call.
 */
export function jsonSchemaOf(schema: ZodType) {
  const { $schema, ...told } = z.toJSONSchema(schema, {
    io: 'input',
    override({ jsonSchema }) {
      const { oneOf, const: only, enum: choices, additionalProperties } = jsonSchema;
      if (oneOf) jsonSchema.anyOf = oneOf;
      if (only !== undefined) jsonSchema.enum = [only];
      if (choices?.some((choice) => typeof choice !== 'string')) delete jsonSchema.enum;
      if (additionalProperties !== false) delete jsonSchema.additionalProperties;
      for (const word of ['oneOf', 'const', 'propertyNames'] as const) delete jsonSchema[word];
    },
  });
  return told;
}
