// Builds the system context of a conversation. The initial text never changes, and later changes are sent as short
// updates, so that the provider's prompt cache stays valid.

import { Effect, Option, Schema } from "effect"

/** Marks a source that is temporarily unreadable. Its last known value stays valid. */
const unavailable = Symbol.for("@kestrune/SystemContext/unavailable")
type Unavailable = typeof unavailable

interface Source<Value> {
  /**
   * Must be unique within a context, because a snapshot holds one entry for each key.
   */
  readonly key: string
  /** Encodes the value for storage, and compares values. */
  readonly codec: Schema.Codec<Value, unknown>
  /**
   * Has no error type, so a source reports an expected failure to read by returning the
   * unavailable mark.
   */
  readonly load: Effect.Effect<Value | Unavailable>
  readonly baseline: (value: Value) => string
  readonly update: (previous: Value, value: Value) => string
  /** The text to send when the source is removed. Without it, removing the source needs a new baseline. */
  readonly removed?: (value: Value) => string
}

/**
 * The removal text is stored along with the value, since a source that is gone can no longer
 * render one.
 */
const Sent = Schema.Struct({ value: Schema.Json, removed: Schema.optionalKey(Schema.String) })
type Sent = typeof Sent.Type

/** The last values that were sent in a conversation, by the key of the source. */
const Snapshot = Schema.Record(Schema.String, Sent)
type Snapshot = typeof Snapshot.Type

interface Rendered {
  readonly text: string
  readonly sent: Sent
}

/** The current state of a source. */
type Observed = { readonly key: string } & (
  | { readonly _tag: "Unavailable" }
  | {
      readonly _tag: "Available"
      readonly baseline: () => Rendered
      readonly compare: (stored: Schema.Json) => Comparison
    }
)
/**
 * Rendering is put off until the text is really sent, because it throws on a blank text and is
 * wasted if the update is given up for a new baseline.
 */
type Comparison =
  | { readonly _tag: "Incompatible" | "Unchanged" }
  | { readonly _tag: "Updated"; readonly render: () => Rendered }

/**
 * The type of a source's value is hidden inside the closures of `Observed`, so that sources with
 * different types fit into one list.
 */
export type SystemContext = readonly { readonly key: string; readonly load: Effect.Effect<Observed> }[]

export interface Generation {
  readonly baseline: string
  readonly snapshot: Snapshot
}

class InitializationBlocked extends Schema.TaggedError<InitializationBlocked>()("InitializationBlocked", {
  keys: Schema.Array(Schema.String)
}) {}

type Replacement =
  | { readonly _tag: "ReplacementReady"; readonly generation: Generation }
  /** A source is unavailable. */
  | { readonly _tag: "ReplacementBlocked" }

type Reconciliation =
  | Replacement
  | { readonly _tag: "Unchanged" }
  | { readonly _tag: "Updated"; readonly text: string; readonly snapshot: Snapshot }

/**
 * Turns a typed source into a list with one entry, which can be joined with others. Values are
 * stored as JSON, but compared in their decoded form.
 */
function make<Value>(source: Source<Value>): SystemContext {
  const { key, codec, load, update } = source
  const json = Schema.toCodecJson(codec)
  const encode = Schema.encodeSync(json)
  const decode = Schema.decodeUnknownOption(json)
  const isSame = Schema.toEquivalence(codec)

  // Pairs a text with the entry to store for it. The removal text is rendered now, from the same
  // value, and must not be blank either.
  const toRendered = (value: Value, stage: Stage, text: string): Rendered => ({
    text: requireText(key, stage, text),
    sent: {
      value: encode(value) as Schema.Json,
      ...(source.removed && { removed: requireText(key, "removal", source.removed(value)) })
    }
  })
  const compare = (value: Value, stored: Schema.Json): Comparison => {
    // The decoded value is wrapped in an object, so that undefined can only mean that decoding
    // failed, even if a codec allows undefined as a value.
    const previous = Option.getOrUndefined(Option.map(decode(stored), (value) => ({ value })))
    if (previous === undefined) return { _tag: "Incompatible" }
    if (isSame(previous.value, value)) return { _tag: "Unchanged" }
    return { _tag: "Updated", render: () => toRendered(value, "update", update(previous.value, value)) }
  }

  // The source is read once for each observation. `baseline` and `compare` both use that reading,
  // so the text sent and the value stored can't differ.
  const observe = Effect.map(load, (value): Observed => {
    if (value === unavailable) return { key, _tag: "Unavailable" }
    return {
      key,
      _tag: "Available",
      baseline: () => toRendered(value, "baseline", source.baseline(value)),
      compare: (stored) => compare(value, stored)
    }
  })
  return [{ key, load: observe }]
}

type Stage = "baseline" | "update" | "removal"

/**
 * Returns the text untrimmed. A blank one, such as " \n", throws, which ends the running effect
 * with a defect and not with a typed error.
 */
function requireText(key: string, stage: Stage, text: string) {
  if (text.trim() !== "") return text
  throw new Error(`The system context source ${key} has no ${stage} text`)
}

/**
 * The sources load at the same time, but the results keep the order of the context, and so do the
 * texts made from them.
 */
const observe = (context: SystemContext) => Effect.forEach(context, ({ load }) => load, { concurrency: "unbounded" })

const unavailableKeys = (entries: readonly Observed[]) =>
  entries.flatMap(({ _tag, key }) => (_tag === "Unavailable" ? [key] : []))

/** Creates the initial text of a conversation. */
const initialize = Effect.fnUntraced(function* (context: SystemContext) {
  const entries = yield* observe(context)
  // At the start there is no last known value to fall back on, so a single unavailable source
  // blocks everything. The error names all of them.
  const keys = unavailableKeys(entries)
  return keys.length > 0 ? yield* new InitializationBlocked({ keys }) : initializeObservation(entries)
})

/**
 * Callers must first make sure that no entry is unavailable, because such an entry would be left
 * out of both the text and the snapshot.
 */
function initializeObservation(entries: readonly Observed[]): Generation {
  const all = entries.flatMap((entry) => (entry._tag === "Available" ? [{ key: entry.key, ...entry.baseline() }] : []))
  return {
    baseline: render(all.map(({ text }) => text)),
    snapshot: Object.fromEntries(all.map(({ key, sent }) => [key, sent]))
  }
}

/** Compares the sources with a snapshot, and returns the changes. */
const reconcile = (context: SystemContext, stored: Snapshot) =>
  Effect.map(observe(context), (entries) => reconcileObservation(entries, stored) ?? replaceObservation(entries))

/** Creates a new initial text, which replaces the old one. */
const replace = (context: SystemContext) => Effect.map(observe(context), replaceObservation)

/**
 * Uses no stored values, so one unavailable source is enough to block it, as at the start of a
 * conversation.
 */
const replaceObservation = (entries: readonly Observed[]): Replacement =>
  unavailableKeys(entries).length > 0
    ? { _tag: "ReplacementBlocked" }
    : { _tag: "ReplacementReady", generation: initializeObservation(entries) }

/** Returns undefined if the changes can't be described by an update. */
function reconcileObservation(entries: readonly Observed[], stored: Snapshot): Reconciliation | undefined {
  const texts: string[] = []
  // Becomes the complete next snapshot, not a difference. If 1 and 2 are stored for "a" and "b",
  // "a" is now 3 and "b" is unavailable, it holds 3 and 2.
  const snapshot: Record<string, Sent> = {}
  const add = (key: string, { text, sent }: Rendered) => {
    texts.push(text)
    snapshot[key] = sent
  }
  const current = new Set(entries.map(({ key }) => key))
  const removedSources = Object.entries(stored).filter(([key]) => !current.has(key))
  const comparisons = entries.map((entry) => {
    // The own-property check keeps a key such as "constructor" from finding something on the
    // prototype.
    const lastSent = Object.hasOwn(stored, entry.key) ? stored[entry.key] : undefined
    const comparison = entry._tag === "Available" && lastSent ? entry.compare(lastSent.value) : undefined
    return { entry, lastSent, comparison }
  })
  // Both checks come before any rendering. One stored value that can't be decoded, or one removed
  // source without a removal text, rules out an update as a whole.
  if (comparisons.some(({ comparison }) => comparison?._tag === "Incompatible")) return undefined
  if (removedSources.some(([, { removed }]) => removed === undefined)) return undefined

  // Unchanged and unavailable sources keep their stored entry, including its old removal text. A
  // new source sends its baseline text. One that is new and unavailable matches no branch and
  // stays out of the snapshot, so a later call still treats it as new.
  for (const { entry, lastSent, comparison } of comparisons) {
    if (comparison?._tag === "Updated") add(entry.key, comparison.render())
    else if (lastSent !== undefined) snapshot[entry.key] = lastSent
    else if (entry._tag === "Available") add(entry.key, entry.baseline())
  }
  // Removal texts come after all others, sorted by key, so that they don't depend on the key order
  // of the stored record. The default only satisfies the types, as a missing text has already led
  // to a return.
  for (const [, { removed = "" }] of removedSources.toSorted(([one], [other]) => (one < other ? -1 : 1)))
    texts.push(removed)
  // Without any text, each stored entry was carried over, so the caller can go on with the
  // snapshot it has.
  return texts.length === 0 ? { _tag: "Unchanged" } : { _tag: "Updated", text: render(texts), snapshot }
}

const render = (texts: readonly string[]) => texts.join("\n\n")

const empty: SystemContext = []
const combine = (contexts: readonly SystemContext[]): SystemContext => contexts.flat()

export const SystemContext = {
  make,
  empty,
  combine,
  unavailable: unavailable as Unavailable,
  initialize,
  reconcile,
  replace,
  Snapshot
}
