import { Schema } from "effect"

/** The type of a record that a callback may change in place. */
export type Editable<T> = T extends readonly (infer Item)[]
  ? Editable<Item>[]
  : T extends object
    ? { -readonly [Key in keyof T]: Editable<T[Key]> }
    : T

/** Records by key, in insertion order. */
export interface RecordDraft<Info> {
  readonly list: () => readonly Info[]
  readonly get: (key: string) => Info | undefined
  /** Creates the record if it doesn't exist. The key can't be changed. */
  readonly update: (key: string, change: (record: Editable<Info>) => void) => void
  readonly remove: (key: string) => void
}

export const recordDraft = <Name extends string, Info extends Readonly<Record<Name, string>>>(
  records: Map<string, Info>,
  schema: Schema.Codec<Info, unknown>,
  name: Name,
  makeEmpty: (key: string) => Info
): RecordDraft<Info> => ({
  list: () => [...records.values()],
  get: (key) => records.get(key),
  update: (key, change) => {
    const record = records.get(key) ?? makeEmpty(key)
    records.set(key, record)
    change(record as Editable<Info>)
    Object.assign(record, { [name]: key })
    assertValid(schema, record)
  },
  remove: (key) => void records.delete(key)
})

/** Throws at once, so that the plugin fails that wrote the record. Later, it would break every response of the API. */
export const assertValid = <Info>(schema: Schema.Codec<Info, unknown>, record: Info) =>
  // Unlike `asserts`, this names the invalid member.
  void Schema.decodeUnknownSync(schema)(record)
