// The documents home with an account's documents in memory. Every operation of its bridge is a spy.

import { vi } from "vitest"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { WritingDocument, WritingProject } from "#common/bridge/writing.ts"
import type { LatexProject } from "#common/latex/records.ts"
import type { DocumentsBridge, WritingBridge } from "#renderer/documents/bridge.ts"
import { DocumentsHome } from "#renderer/documents/home.tsx"
import type { DocumentsHomeProps, DocumentVisit } from "#renderer/documents/props.ts"
import type { DocumentFilter } from "#renderer/documents/types.ts"
import { createState } from "#renderer/kit/state.ts"
import { mount } from "#renderer/test/platform.tsx"

type Command = { op: string; projectID?: string; documentID?: string; includeArchived?: boolean }
type Latex = DocumentsBridge["latex"]

interface Library {
  latex?: LatexProject[]
  /** If given, the bridge includes a writing service. */
  writing?: { projects: WritingProject[]; documents: WritingDocument[]; trashed?: WritingProject[] }
  visits?: DocumentVisit[]
  /** Replaces the writing service's response to a command. */
  intercept?: (command: Command) => DesktopResult<unknown> | undefined
}

export const REFUSED = { ok: false, code: "service" } as const
export const ok = <Value,>(value: Value) => ({ ok: true, value }) as const

export const latexProject = (title: string, more?: Partial<LatexProject>): LatexProject => ({
  id: title,
  title,
  engine: "xelatex",
  myRole: "owner",
  updatedAt: new Date().toISOString(),
  ...more
})

export async function openHome({ latex = [], writing, visits = [], intercept }: Library) {
  const trashed: LatexProject[] = []
  const move = (id: string, from: LatexProject[], to: LatexProject[]) =>
    ok(
      to.push(
        ...from.splice(
          from.findIndex((project) => project.id === id),
          1
        )
      )
    )
  const execute = vi.fn(
    async (command: Command) => intercept?.(command) ?? ok(structuredClone(writing && answer(writing, command)))
  )
  const bridge = {
    manageProject: vi.fn<DocumentsBridge["manageProject"]>(),
    importDocuments: vi.fn<DocumentsBridge["importDocuments"]>(),
    subscribeDocumentImport: vi.fn<DocumentsBridge["subscribeDocumentImport"]>(() => () => {}),
    latex: {
      projects: vi.fn<Latex["projects"]>(async ({ offset, limit }) =>
        ok(structuredClone(latex.slice(offset, offset + limit)))
      ),
      project: vi.fn<Latex["project"]>(async () => REFUSED),
      trashedProjects: vi.fn<Latex["trashedProjects"]>(async () =>
        ok(trashed.map((project) => ({ ...project, deletedAt: new Date().toISOString() })))
      ),
      restoreProject: vi.fn<Latex["restoreProject"]>(async (id) => move(id, trashed, latex)),
      purgeProject: vi.fn<Latex["purgeProject"]>(async (id) => move(id, trashed, []))
    },
    ...(writing && { word: { execute } as WritingBridge })
  }
  const host = { onOpen: vi.fn(), onRenamed: vi.fn(), forgetVisit: vi.fn() }
  const remove = vi.fn<DocumentsHomeProps["deletion"]["remove"]>(async (id) => move(id, latex, trashed))
  const [state, update] = createState({ active: true, conversation: "first", filter: "all" as DocumentFilter })
  const set = (change: Partial<typeof state>) => update((draft) => Object.assign(draft, change))
  await mount(() => (
    <DocumentsHome
      {...state}
      {...host}
      bridge={bridge}
      accountID="user-1"
      visits={visits}
      deletion={{ locked: () => false, remove }}
      onFilter={(filter) => set({ filter })}
    />
  ))
  return { ...host, bridge, execute, remove, set }
}

function answer({ projects, documents, trashed = [] }: NonNullable<Library["writing"]>, command: Command) {
  const roleIn = (projectID: unknown) => projects.find(({ id }) => id === projectID)?.my_role ?? "owner"
  const isListed = ({ project_id, is_archived }: WritingDocument) =>
    (command.includeArchived || !is_archived) &&
    (command.projectID ? project_id === command.projectID : roleIn(project_id) === "owner")
  const document = documents.find(({ id }) => id === command.documentID)
  if (command.op === "restoreProject") projects.push(...trashed.splice(0))
  const answers: Record<string, unknown> = {
    capabilities: { projectTrash: true },
    projects: { projects },
    trashedProjects: { projects: trashed },
    documents: { documents: documents.filter(isListed) },
    document: { document, my_role: roleIn(document?.project_id) },
    createDocument: { document: { id: "new" } }
  }
  return answers[command.op]
}
