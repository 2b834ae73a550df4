// The column of the side panel that lists the changed files or all files.

import { Show } from "solid-js"
import { FileTree } from "#renderer/content/tree/tree.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { ResizeHandle } from "#renderer/kit/panel/resize/handle.tsx"
import { Tabs } from "#renderer/kit/panel/tabs.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { DirectoryTree } from "#renderer/session/panel/browser/tree.tsx"
import { Failure, Loading, Note } from "#renderer/session/panel/notices.tsx"
import type { PanelController } from "#renderer/session/panel/session-panel-controller.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { DEFAULT_FILE_TREE_WIDTH } from "#renderer/state/layout/record.ts"
import type { createSizing } from "#renderer/state/panel/sizing.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"

const FILE_TREE_WIDTH_MIN = DEFAULT_FILE_TREE_WIDTH
const FILE_TREE_WIDTH_MAX = 480

export function FileTreeColumn(props: { panel: PanelController; sizing: ReturnType<typeof createSizing> }) {
  const { fileTree } = useLayout()
  const { t } = useLanguage()
  const review = () => props.panel.review

  return (
    <div id="file-tree-panel" data-slot="side-panel-column" style={{ width: `${fileTree.width()}px` }}>
      <Tabs variant="pill" value={fileTree.tab()} onChange={(tab) => fileTree.setTab(tab === "all" ? tab : "changes")}>
        <Tabs.List>
          <Tabs.Trigger value="changes">
            {t("session.review.filesChanged", { count: review().reviewCount() })}
          </Tabs.Trigger>
          <Tabs.Trigger value="all">{t("session.files.all")}</Tabs.Trigger>
        </Tabs.List>
        <Tabs.Content value="changes">
          <Show when={review().diffsReady()} fallback={<ReviewPlaceholder review={review()} />}>
            <Show when={review().paths().length > 0} fallback={<Note>{t("session.files.unchanged")}</Note>}>
              <FileTree
                allowed={review().paths()}
                kinds={review().kinds()}
                active={review().activeDiff()}
                draggable={false}
                onFileClick={(node) => review().focusReviewDiff(node.originalPath)}
              />
            </Show>
          </Show>
        </Tabs.Content>
        <Tabs.Content value="all">
          <DirectoryTree kinds={review().kinds()} onFileClick={(node) => props.panel.openFile(node.originalPath)} />
        </Tabs.Content>
      </Tabs>
      <div data-slot="side-panel-return">
        <ToolButton icon="close" label={t("common.close")} onClick={fileTree.close} />
      </div>
      <ResizeHandle
        label={t("ui.fileTree.label")}
        direction="horizontal"
        edge="start"
        size={fileTree.width()}
        min={FILE_TREE_WIDTH_MIN}
        max={FILE_TREE_WIDTH_MAX}
        {...props.sizing.dragProps(fileTree.resize)}
      />
    </div>
  )
}

function ReviewPlaceholder(props: { review: PanelController["review"] }) {
  const { t } = useLanguage()
  return (
    <Show when={props.review.failure()} fallback={<Loading />}>
      <Failure onRetry={props.review.refresh}>
        {t("session.review.loadFailed", { reason: formatServerError(props.review.failure(), t) })}
      </Failure>
    </Show>
  )
}
