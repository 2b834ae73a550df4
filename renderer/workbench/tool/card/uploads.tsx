import { Show } from "solid-js"
import type { ResourceProgress } from "#common/cloud/knowledge.ts"
import { recordOf } from "#common/json.ts"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import { UploadStatus } from "#renderer/knowledge/upload/upload-view.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { firstText, recordsOf, textsOf } from "#renderer/workbench/tool/call.ts"

interface Uploads {
  ids: readonly string[]
  /** File names by id. Files with the same content share an id. */
  names: ReadonlyMap<unknown, readonly string[]>
  /** The number of files that were uploaded. */
  uploadedCount: number
  /** Files that were not uploaded, with their errors. */
  refused: readonly ResourceProgress[]
  /** The names of files that were skipped, because an earlier error would have affected them too. */
  skipped: readonly string[]
}

const MAX_UPLOADS = 100

/** Returns undefined for a call without files. */
export function uploadsOf(tool: string, output: unknown): Uploads | undefined {
  if (!/^quorvel_(knowledge_)?upload(_progress)?$/.test(tool)) return undefined
  const { task_ids, items, not_submitted } = recordOf(output)
  const ids = [...new Set(textsOf(task_ids))].slice(0, MAX_UPLOADS)
  const refused = recordsOf(items).flatMap(({ name, error }) => {
    const title = firstText(name) ?? ""
    const message = firstText(error)
    return message ? [{ id: title, name: title, status: "FAILED", progress: 100, message }] : []
  })
  const filesByID = Map.groupBy(recordsOf(items), ({ task_id, id }) => task_id ?? id)
  const names = new Map(
    [...filesByID].map(([id, files]) => [id, [...new Set(files.flatMap(({ name }) => firstText(name) ?? []))]])
  )
  const skipped = textsOf(not_submitted).map(getFilename)
  if (ids.length + refused.length === 0) return undefined
  return { ids, names, uploadedCount: recordsOf(items).length - refused.length, refused, skipped }
}

/** Shows the current state of the uploaded files. */
export function UploadDetails(props: { uploads: Uploads }) {
  const { t } = useI18n()
  const skippedRows = () =>
    props.uploads.skipped.map((name) => ({
      id: name,
      name,
      status: "FAILED",
      progress: 0,
      message: t("quorvel.sessionTool.notAdded")
    }))
  return (
    <Show when={usePlatform().quorvel?.resources}>
      {(bridge) => (
        <UploadStatus
          bridge={bridge()}
          uploads={props.uploads.ids}
          names={props.uploads.names}
          refused={[...props.uploads.refused, ...skippedRows()]}
        />
      )}
    </Show>
  )
}
