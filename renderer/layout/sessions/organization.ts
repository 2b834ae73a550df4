// The user's arrangement of the sidebar: pins, sections, unread marks and the archive. It is not stored on the server.

import { type Accessor, createMemo } from "solid-js"
import { isRecord, listOf } from "#common/json.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { type ListedSession, toListed } from "#renderer/sync/mirror/home.ts"

interface SidebarSection {
  id: string
  name: string
}

/** All fields except `sections` contain session ids. */
export interface SidebarOrganizationRecord {
  sections: SidebarSection[]
  pinned: string[]
  unread: Record<string, true>
  placements: Record<string, string>
  archived: Record<string, ListedSession>
}

export type SidebarOrganization = ReturnType<typeof createSidebarOrganization>

export const DEFAULT_SECTION = ""

export function createSidebarOrganization(scope: Accessor<string>) {
  // Windows merge their changes entry by entry, so every change must touch only the entries that it means.
  const [stored, update, ready] = persisted<{ scopes: Record<string, SidebarOrganizationRecord> }>(
    { ...Persist.shared(Persist.global("quorvel.sidebar-organization.v1")), migrate },
    { scopes: {} }
  )
  const record = createMemo(() => stored.scopes[scope()] ?? emptyRecord())

  /** A plain copy, as reading thousands of sessions from the store would create a signal for each. */
  const arrangement = createMemo(() => {
    const { sections, pinned, placements, archived } = record()
    return { sections, pinned, placements: { ...placements }, archived: { ...archived } }
  })

  function change(edit: (record: SidebarOrganizationRecord) => void) {
    const key = scope()
    update((draft) => {
      draft.scopes[key] ??= emptyRecord()
      edit(draft.scopes[key])
    })
  }

  const isPinned = (id: string) => record().pinned.includes(id)
  const isUnread = (id: string) => record().unread[id] === true
  const sectionOf = (id: string) => record().placements[id] ?? DEFAULT_SECTION
  const isArchived = (id: string) => id in record().archived
  const archive = (session: ListedSession) => change(({ archived }) => (archived[session.id] = toListed(session)))

  function togglePin(id: string) {
    const added = isPinned(id) ? [] : [id]
    change((draft) => (draft.pinned = [...draft.pinned.filter((other) => other !== id), ...added]))
  }

  function markUnread(id: string, marked: boolean) {
    if (isUnread(id) !== marked) change((draft) => (marked ? (draft.unread[id] = true) : delete draft.unread[id]))
  }

  function moveToSection(id: string, sectionID: string) {
    const exists = record().sections.some((section) => section.id === sectionID)
    change(({ placements }) => (exists ? (placements[id] = sectionID) : delete placements[id]))
  }

  /** Returns the new section's id, or undefined if the name is blank or already used. */
  function createSection(enteredName: string) {
    const id = crypto.randomUUID()
    const name = enteredName.trim()
    if (!name || record().sections.some((section) => section.name === name)) return undefined
    change(({ sections }) => sections.push({ id, name }))
    return id
  }

  function remove(id: string) {
    if (ready() && !isPinned(id) && !isUnread(id) && !sectionOf(id) && !isArchived(id)) return
    change((draft) => {
      draft.pinned = draft.pinned.filter((other) => other !== id)
      for (const entries of [draft.unread, draft.placements, draft.archived]) delete entries[id]
    })
  }

  return {
    ready,
    arrangement,
    sections: (): readonly SidebarSection[] => record().sections,
    isPinned,
    isUnread,
    sectionOf,
    isArchived,
    togglePin,
    markUnread,
    moveToSection,
    createSection,
    archive,
    restore: (id: string) => change(({ archived }) => delete archived[id]),
    /** Updates the stored record of an archived session. */
    updateArchived: (session: ListedSession) => void (isArchived(session.id) && archive(session)),
    remove
  }
}

/** Drops damaged entries, which would otherwise break the page at every start. */
function migrate(stored: unknown) {
  const scopes = entriesOf(isRecord(stored) && stored["scopes"]).map(([scope, value]) => {
    const { sections, pinned, unread, placements, archived } = isRecord(value) ? value : emptyRecord()
    const record = {
      sections: listOf(sections).filter((section) => hasTexts(section, "id", "name")),
      pinned: listOf(pinned),
      unread: Object.fromEntries(entriesOf(unread)),
      placements: Object.fromEntries(entriesOf(placements)),
      archived: Object.fromEntries(entriesOf(archived).filter(([, session]) => isListed(session)))
    }
    return [scope, record]
  })
  return { scopes: Object.fromEntries(scopes) }
}

const entriesOf = (value: unknown) => (isRecord(value) ? Object.entries(value) : [])

const hasTexts = (value: unknown, ...names: string[]) =>
  isRecord(value) && names.every((name) => typeof value[name] === "string")

const isListed = (value: unknown) =>
  isRecord(value) && isRecord(value["time"]) && hasTexts(value, "id", "directory", "title")

const emptyRecord = (): SidebarOrganizationRecord => ({
  sections: [],
  pinned: [],
  unread: {},
  placements: {},
  archived: {}
})
