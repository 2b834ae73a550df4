import { Schema } from "effect"

/** A record that a callback changes in place. */
export type Editable<T> = T extends readonly (infer Item)[]
  ? Editable<Item>[]
  : T extends object
    ? { -readonly [Key in keyof T]: Editable<T[Key]> }
    : T

/** Records by their keys, in the order in which they were added. */
export interface RecordDraft<Info> {
  readonly list: () => readonly Info[]
  readonly get: (key: string) => Info | undefined
  /** Begins with an empty record where there is none yet. The key itself can't be changed. */
  readonly update: (key: string, change: (record: Editable<Info>) => void) => void
  readonly remove: (key: string) => void
}

export const recordDraft = <Name extends string, Info extends Readonly<Record<Name, string>>>(
  records: Map<string, Info>,
  schema: Schema.Codec<Info, unknown>,
  name: Name,
  empty: (key: string) => Info
): RecordDraft<Info> => ({
  list: () => [...records.values()],
  get: (key) => records.get(key),
  update: (key, change) => {
    const record = records.get(key) ?? empty(key)
    records.set(key, record)
    change(record as Editable<Info>)
    Object.assign(record, { [name]: key })
    assertValid(schema, record)
  },
  remove: (key) => void records.delete(key)
})

/** Here the blame falls on the plugin. Later, one bad record would spoil every answer. */
export const assertValid = <Info>(schema: Schema.Codec<Info, unknown>, record: Info) =>
  // Unlike the failure of `asserts`, this one names the wrong member.
  void Schema.decodeUnknownSync(schema)(record)
