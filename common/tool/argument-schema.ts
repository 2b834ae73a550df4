interface Node {
  minimum?: unknown
  maximum?: unknown
  format?: unknown
  pattern?: unknown
}

/**
 * Removes limits that every integer has, and patterns that repeat a format. They would only cost tokens. Also fits as the
 * `override` of zod.
 */
export function dropNoise({ jsonSchema }: { readonly jsonSchema: Node }) {
  if (jsonSchema.minimum === Number.MIN_SAFE_INTEGER) delete jsonSchema.minimum
  if (jsonSchema.maximum === Number.MAX_SAFE_INTEGER) delete jsonSchema.maximum
  if (typeof jsonSchema.format === "string") delete jsonSchema.pattern
}
