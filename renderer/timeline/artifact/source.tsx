import { createMemo } from "solid-js"
import { checksum } from "#renderer/kit/checksum.ts"
import { useFileComponent } from "#renderer/platform/file-component.ts"

/** The text of a file with line numbers. */
export function SourceText(props: { path: string; text: string; onRendered?: (() => void) | undefined }) {
  const File = useFileComponent()
  const file = createMemo(() => {
    const { path: name, text: contents } = props
    return { name, contents, cacheKey: checksum(contents) ?? "" }
  })
  return <File mode="text" file={file()} onRendered={props.onRendered} />
}
