// The file below an editing card, with a header, the diff and its errors.

import { createMemo, createResource, For, type JSX, type ParentProps, Show } from "solid-js"
import type { DiffRecord } from "#renderer/content/diff/record.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Accordion, StickyAccordionHeader } from "#renderer/kit/panel/accordion.tsx"
import { useFileComponent } from "#renderer/platform/file-component.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { FileLabel } from "#renderer/timeline/artifact/label.tsx"
import { type Diagnostic, sameChange } from "#renderer/timeline/tool/card/edit/change.ts"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"
import "./section.css"

type FileItemProps = ParentProps<{ path: string; actions?: JSX.Element }>

/**
 * Shows one file in an accordion of its own. The item's value must equal the entry in
 * defaultValue, or the file would start closed.
 */
export const ToolFileAccordion = (props: FileItemProps) => (
  <Accordion multiple defaultValue={["file"]} data-scope="tool-files">
    <ToolFileItem {...props} value="file" />
  </Accordion>
)

/**
 * One file within an accordion that the caller provides; its value has to differ from that of its
 * sibling items, as the accordion tells them apart by it. The actions are rendered inside the
 * trigger, so their clicks bubble up to it unless they stop them.
 */
export const ToolFileItem = (props: FileItemProps & { value: string; type?: string }) => (
  <Accordion.Item value={props.value} data-type={props.type}>
    <StickyAccordionHeader>
      <Accordion.Trigger>
        <FileLabel path={props.path} />
        <span data-slot="tool-file-actions">
          {props.actions}
          <Icon name="chevron-grabber-vertical" size="small" />
        </span>
      </Accordion.Trigger>
    </StickyAccordionHeader>
    <Accordion.Content>{props.children}</Accordion.Content>
  </Accordion.Item>
)

/**
 * Picks one of three displays. With both texts present, the file component compares them. If one
 * is missing and there is a patch, the patch is parsed and its result shown. While the patch is
 * being parsed, or if that fails, its raw text stands in.
 */
export function ChangeView(
  props: { change: DiffRecord } & Pick<ToolRendererProps, "virtualizeDiff" | "onContentRendered">
) {
  const File = useFileComponent()
  // With sameChange as the equality test, a new record that it deems equal keeps the old one in
  // place, so the patch isn't parsed again and the diff isn't rendered anew.
  const change = createMemo(() => props.change, undefined, { equals: sameChange })
  // For a large file, the server reports only a patch, not the whole text.
  const patchOnly = () => (change().before === undefined || change().after === undefined) && change().patch
  // An undefined source keeps the resource from calling readPatch, so nothing is loaded or parsed
  // when both texts are there.
  const [fileDiff] = createResource(() => (patchOnly() ? change() : undefined), readPatch)
  // A missing text becomes an empty one. Without a patch, a change that has only its new text is
  // thus compared with nothing and appears wholly as additions.
  const side = (contents = "") => ({ name: change().file, contents })
  return (
    <Show
      when={patchOnly()}
      fallback={
        <File
          mode="diff"
          before={side(change().before)}
          after={side(change().after)}
          virtualize={props.virtualizeDiff}
          onRendered={props.onContentRendered}
        />
      }
    >
      <Show when={fileDiff()} fallback={<pre data-slot="tool-patch-text">{change().patch}</pre>}>
        {(fileDiff) => (
          <File
            mode="diff"
            fileDiff={fileDiff()}
            hunkSeparators="simple"
            virtualize={props.virtualizeDiff}
            onRendered={props.onContentRendered}
          />
        )}
      </Show>
    </Show>
  )
}

export function DiagnosticsDisplay(props: { diagnostics: readonly Diagnostic[] }) {
  const { t } = useLanguage()
  return (
    <Show when={props.diagnostics.length > 0}>
      <ul data-component="diagnostics">
        <For each={props.diagnostics}>
          {(diagnostic) => (
            <li>
              <span data-slot="tool-failure">{t("ui.messagePart.diagnostic.error")}</span>
              <code>
                {diagnostic.line}:{diagnostic.column}
              </code>
              {diagnostic.message}
            </li>
          )}
        </For>
      </ul>
    </Show>
  )
}

/**
 * The parser is imported on demand, so it loads only once a patch has to be read. A failed import
 * or a throw from the parser ends in undefined instead of a rejection: reading a rejected resource
 * throws, which would take down the card rather than show the patch as text.
 */
async function readPatch({ file, patch = "" }: DiffRecord) {
  try {
    const { fileDiffFromPatch } = await import("#renderer/content/diff/patch.ts")
    return fileDiffFromPatch(file, patch, { partial: true })
  } catch (error) {
    console.warn("Could not read the patch of a tool call; it is shown as text", error)
    return undefined
  }
}
