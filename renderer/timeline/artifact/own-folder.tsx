import { Show } from "solid-js"
import { createCopy } from "#renderer/kit/clipboard.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useData } from "#renderer/state/directory/data.ts"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import type { FileAccess } from "#renderer/timeline/part/props.ts"
import { Subtitle } from "#renderer/timeline/tool/basic.tsx"
import { projectPath } from "#renderer/timeline/tool/info.ts"

/**
 * Says that a file is in the folder of a conversation without a project, which the user hasn't chosen. A click opens
 * the folder, or copies its path where that is impossible.
 */
export function OwnFolder(props: { path: string } & Pick<FileAccess, "onOpenInApp">) {
  const data = useData()
  const { t } = useLanguage()
  const { copied, copy } = createCopy()
  const isInside = () =>
    isManagedFolder(data.directory) && !/^(\.\.|([a-z]:)?[/\\])/i.test(projectPath(props.path, data.directory))
  const open = () => (props.onOpenInApp ? props.onOpenInApp(data.directory) : void copy(data.directory))
  return (
    <Show when={isInside()}>
      <Subtitle
        text={t(copied() ? "ui.textField.copied" : "ui.tool.ownFolder")}
        title={data.directory}
        onClick={open}
      />
    </Show>
  )
}
