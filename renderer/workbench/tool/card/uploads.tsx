import { Show } from "solid-js"
import type { ResourceProgress } from "#common/cloud/knowledge.ts"
import { type JsonRecord, recordOf } from "#common/json.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { UploadStatus } from "#renderer/knowledge/upload/upload-view.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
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
export function uploadsOf(tool: string, output: unknown, metadata: JsonRecord): Uploads | undefined {
  if (!/^quorvel_(knowledge_)?upload(_progress)?$/.test(tool)) return undefined
  const { items, not_submitted } = recordOf(output)
  // The answer of `quorvel_upload_progress` doesn't repeat the ids.
  const files = recordsOf(metadata["uploads"] ?? items)
  const refused = files.flatMap(({ name, error }) => {
    const title = firstText(name) ?? ""
    const message = firstText(error)
    return message ? [{ id: title, name: title, status: "FAILED", progress: 100, message }] : []
  })
  const filesByID = Map.groupBy(files, ({ task_id, id }) => task_id ?? id)
  const ids = textsOf([...filesByID.keys()]).slice(0, MAX_UPLOADS)
  const names = new Map(
    [...filesByID].map(([id, same]) => [id, [...new Set(same.flatMap(({ name }) => firstText(name) ?? []))]])
  )
  const skipped = textsOf(not_submitted).map(getFilename)
  if (ids.length + refused.length === 0) return undefined
  return { ids, names, uploadedCount: files.length - refused.length, refused, skipped }
}

/** Shows the current state of the uploaded files. */
export function UploadDetails(props: { uploads: Uploads }) {
  const { t } = useLanguage()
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
