// Adds papers that the user chooses to a knowledge base of this computer.

import { LIBRARY_FORMATS } from "#common/cloud/knowledge.ts"
import { compareNames } from "#common/name-order.ts"
import { createState } from "#renderer/kit/state.ts"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { failed } from "#renderer/platform/failed.ts"
import type { DesktopAbilities } from "#renderer/platform/platform.ts"

export type AddPapers = ReturnType<typeof createAddPapers>

interface Surroundings {
  bridge: Pick<KnowledgeBridge, "add">
  choose: DesktopAbilities["openAttachmentPickerDialog"]
  /** After each file, so that the list shows it. */
  onAdded: (isFirst: boolean) => void
}

export function createAddPapers({ bridge, choose, onAdded }: Surroundings) {
  const [state, update] = createState({ busy: false, done: 0, total: 0, refused: [] as string[] })

  async function addTo(collection: string) {
    if (state.busy) return
    update((draft) => Object.assign(draft, { busy: true, done: 0, total: 0, refused: [] }))
    await choose({ multiple: true, extensions: [...LIBRARY_FORMATS] }, async (files) => {
      update((draft) => (draft.total = files.length))
      for (const file of files.toSorted((one, other) => compareNames(one.name, other.name))) {
        const bytes = await file.read().then((read) => read.bytes(), failed(`read ${file.name}`))
        const answer =
          bytes && (await bridge.add(collection, { name: file.name, bytes }).catch(failed(`add ${file.name}`)))
        update((draft) => {
          draft.done++
          if (!answer?.ok) draft.refused.push(file.name)
        })
        if (answer?.ok) onAdded(state.done === 1)
      }
    }).catch(failed("choose papers"))
    update((draft) => (draft.busy = false))
  }

  return { state, addTo: (collection: string) => void addTo(collection) }
}
