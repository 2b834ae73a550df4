import { Show } from "solid-js"
import type { ResourceProgress } from "#common/cloud/knowledge.ts"
import { UploadStatus } from "#renderer/knowledge/upload/view.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { recordOf } from "#renderer/timeline/tool/call.ts"
import { firstText, recordsOf, textsOf } from "../call.ts"

interface Uploads {
  ids: readonly string[]
  /** By id. Files with the same content share one. */
  names: ReadonlyMap<unknown, readonly string[]>
  /** These never arrived. */
  refused: readonly ResourceProgress[]
}

const MOST_UPLOADS = 100

/** Nothing for a call that has uploaded nothing. */
export function uploadsOf(tool: string, output: unknown): Uploads | undefined {
  if (!/^quorvel_(knowledge_)?upload(_progress)?$/.test(tool)) return undefined
  const { task_ids, items } = recordOf(output)
  const ids = [...new Set(textsOf(task_ids))].slice(0, MOST_UPLOADS)
  const refused = recordsOf(items).flatMap(({ name, error }) => {
    const [title = "", message] = [firstText(name), firstText(error)]
    return message ? [{ id: title, name: title, status: "FAILED", progress: 100, message }] : []
  })
  const named = Map.groupBy(recordsOf(items), ({ task_id, id }) => task_id ?? id)
  const names = new Map(
    [...named].map(([id, files]) => [id, [...new Set(files.flatMap(({ name }) => firstText(name) ?? []))]])
  )
  return ids.length > 0 ? { ids, names, refused } : undefined
}

/** What has become of the files since. */
export const UploadDetails = (props: { uploads: Uploads }) => (
  <Show when={usePlatform().quorvel?.resources}>
    {(bridge) => (
      <UploadStatus
        bridge={bridge()}
        uploads={props.uploads.ids}
        names={props.uploads.names}
        refused={props.uploads.refused}
      />
    )}
  </Show>
)
