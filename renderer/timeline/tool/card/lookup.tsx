// The cards of the tools that read and search the project.

import { createMemo, For, Show } from "solid-js"
import { listOf, textOf } from "#common/json.ts"
import type { FilePart } from "#common/records/message.ts"
import { Markdown } from "#renderer/content/markdown/markdown.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useData } from "#renderer/state/directory/data.ts"
import { InlineArtifactCard } from "#renderer/timeline/artifact/card.tsx"
import { isArtifactFile } from "#renderer/timeline/artifact/kind.ts"
import { isDirectoryRead } from "#renderer/timeline/artifact/parts.ts"
import { readArtifactContent } from "#renderer/timeline/artifact/read-content.ts"
import { BasicTool, Subtitle } from "#renderer/timeline/tool/basic.tsx"
import { inputPath, isTooLong } from "#renderer/timeline/tool/call.ts"
import { describeCall, relativizeProjectPath } from "#renderer/timeline/tool/info.ts"
import { lookupTitle } from "#renderer/timeline/tool/lookup-text.ts"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"

/**
 * A file that counts as an artifact gets the inline card, with the plain line as its code view.
 * Other files, and directories whatever their name, get the plain line alone.
 */
export function ReadCard(props: ToolRendererProps) {
  const { t } = useLanguage()
  const path = () => inputPath(props.input)

  // A note on what the model got of the file, or undefined if there is nothing to say. The order
  // matters: a read that was too long says so even if it was text only or unseen as well. One
  // refused attachment is enough to count as unseen.
  function received() {
    if (isTooLong(props.metadata)) return t("ui.tool.tooLong")
    if (props.metadata["isTextOnly"]) return t("ui.artifact.read.text")
    // The server withholds damaged pictures, and a provider may refuse a file.
    const isUnseen = props.metadata["isUnseen"] || props.metadata["withheld"] || props.attachments?.some(isRefused)
    return isUnseen ? t("ui.artifact.read.unseen") : undefined
  }

  return (
    <Show when={isArtifactFile(path()) && !isDirectoryRead(props.metadata)} fallback={<PlainRead {...props} />}>
      <InlineArtifactCard
        {...props}
        source="read"
        filePath={path()}
        content={readArtifactContent(path(), props.metadata, props.attachments)}
        received={received()}
        codeView={
          <div data-slot="read-call">
            <PlainRead {...props} />
          </div>
        }
      />
    </Show>
  )
}

/**
 * Tests for presence and not for content, so a refusal with an empty value still counts.
 */
const isRefused = ({ refused }: FilePart) => refused !== undefined

/**
 * Shows the results as Markdown. Without output the details stay hidden, as the card would open on
 * an empty region; a caller's own hideDetails holds in any case.
 */
export function SearchCard(props: ToolRendererProps) {
  const data = useData()
  const language = useLanguage()
  return (
    <BasicTool
      {...props}
      trigger={lookupTitle(language, props.tool, props.input, data.directory)}
      hideDetails={props.hideDetails || !props.output}
      defer
    >
      <div data-slot="tool-output" role="region" tabIndex={0} aria-label={language.t("ui.scrollView.ariaLabel")}>
        <Markdown text={props.output ?? ""} />
      </div>
    </BasicTool>
  )
}

/**
 * A single line without details. The label below the title appears once the input holds a name, so
 * a call whose input is still incomplete shows only its title.
 */
export function SkillCard(props: ToolRendererProps) {
  const language = useLanguage()
  const title = () => describeCall(language, "skill", props.input).title
  const subtitle = () => (textOf(props.input["name"]) ? language.t("ui.tool.skill") : undefined)
  return <BasicTool status={props.status} trigger={{ title: title(), subtitle: subtitle() }} hideDetails />
}

/**
 * The line of a read, either standing alone or inside the artifact card, followed by a line for
 * each instruction file. Those lines wait for the call to complete, and entries that yield no text
 * are dropped.
 */
function PlainRead(props: ToolRendererProps) {
  const data = useData()
  const language = useLanguage()
  const title = createMemo(() => {
    const { args, ...title } = lookupTitle(language, "read", props.input, data.directory)
    // Drops arguments that are zero, as they say nothing about the part that was read. The "="
    // must stand right before the final 0: "offset=0" goes, while "offset=10" stays.
    return { ...title, args: args.filter((chip) => !chip.endsWith("=0")) }
  })
  // Instruction files that the server has added to the file that was read.
  const instructionFiles = () =>
    props.status === "completed" ? listOf(props.metadata["loaded"]).map(textOf).filter(Boolean) : []
  return (
    <>
      <BasicTool status={props.status} trigger={title()} hideDetails />
      <For each={instructionFiles()}>
        {(path) => (
          <div data-slot="tool-line" data-loaded-file="">
            <Icon name="enter" size="small" />
            {language.t("ui.tool.loaded")}
            <Subtitle text={relativizeProjectPath(path, data.directory)} />
          </div>
        )}
      </For>
    </>
  )
}
