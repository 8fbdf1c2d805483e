import { type ZodType, z } from 'zod';

/**
 * The schema as models are told it, in the words that every service behind the gateway knows. Some
 * refuse a tool for a `oneOf`, a `const` or an `enum` of numbers. What is lost here, the schema
 * itself still checks once the call has come.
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
