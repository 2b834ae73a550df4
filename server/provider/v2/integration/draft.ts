// One value of the integrations, and the changes that plugins can make to it.

import { Schema } from "effect"
import { IntegrationMethod, IntegrationRef } from "#common/v2/provider.ts"
import type { IntegrationDraft, IntegrationEntry, OAuthImplementation } from "#server/config/v2/plugin/provider-host.ts"
import { assertValid, type Editable } from "#server/runtime/registry/records.ts"

interface Entry extends IntegrationEntry {
  readonly methods: IntegrationMethod[]
  /** By the ids of their OAuth methods. */
  readonly implementations: Map<string, OAuthImplementation>
}

/**
 * Each key must equal the id in its entry's ref; update restores it after every change.
 */
export type IntegrationValue = Map<string, Entry>

/**
 * Wraps the given map without copying it, so each change is visible in the map at once.
 */
export function integrationDraft(integrations: IntegrationValue): IntegrationDraft {
  // Creates a missing entry named after its id, so a plugin can add a method without calling
  // update first.
  const entryOf = (id: string) => {
    const entry = integrations.get(id) ?? { ref: { id, name: id }, methods: [], implementations: new Map() }
    integrations.set(id, entry)
    return entry
  }

  return {
    list: () => [...integrations.values()],
    get: (id) => integrations.get(id),
    update(id, change) {
      // The callback may write to any field of the ref. The id is put back before validation, or
      // the entry would no longer match its key.
      const ref = entryOf(id).ref as Editable<IntegrationRef>
      change(ref)
      ref.id = id
      assertValid(IntegrationRef, ref)
    },
    remove: (id) => void integrations.delete(id),
    method: {
      list: (id) => integrations.get(id)?.methods ?? [],
      update({ integrationID, ...declaration }) {
        // Throws on an invalid method before entryOf can create an entry.
        const method = decodeMethod(declaration.method)
        const { methods, implementations } = entryOf(integrationID)
        const known = methods.findIndex((other) => isSameKind(other, method))
        // The new method takes the place of one of the same kind, otherwise the end of the list.
        methods.splice(known < 0 ? methods.length : known, 1, method)
        if ("authorize" in declaration) implementations.set(declaration.method.id, declaration)
      },
      remove(id, method) {
        const { methods = [], implementations } = integrations.get(id) ?? {}
        const known = methods.findIndex((other) => isSameKind(other, decodeMethod(method)))
        if (known >= 0) methods.splice(known, 1)
        // The functions go together with the method, so that a removed sign-in can't still be
        // looked up.
        if (method.type === "oauth") implementations?.delete(method.id)
      }
    }
  }
}

const decodeMethod = Schema.decodeUnknownSync(IntegrationMethod)

const isSameKind = (one: IntegrationMethod, other: IntegrationMethod) =>
  one.type === "oauth" ? other.type === "oauth" && one.id === other.id : one.type === other.type
