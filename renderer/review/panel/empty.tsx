import type { JSX, ParentProps } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { FileIcon } from "#renderer/kit/icon/file/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import "./empty.css"

export function SessionReviewEmptyChangesV2() {
  const { t } = useI18n()
  return (
    <ReviewNotice
      icon={<Icon name="review" size="large" />}
      title={t("ui.sessionReviewV2.empty.changes.title")}
      description={t("ui.sessionReviewV2.empty.changes.description")}
    />
  )
}

export function SessionReviewEmptyNoGitV2(props: { pending: boolean; onInitGit: () => void }) {
  const { t } = useI18n()
  return (
    <ReviewNotice
      icon={<FileIcon node={{ path: ".gitignore", type: "file" }} mono />}
      title={t("ui.sessionReviewV2.empty.noGit.title")}
      description={t("ui.sessionReviewV2.empty.noGit.description")}
    >
      <Button size="small" disabled={props.pending} onClick={() => props.onInitGit()}>
        {t(props.pending ? "ui.sessionReviewV2.empty.noGit.actionLoading" : "ui.sessionReviewV2.empty.noGit.action")}
      </Button>
    </ReviewNotice>
  )
}

/** Stands where there are no lines to show. */
export const ReviewNotice = (props: ParentProps<{ icon: JSX.Element; title: string; description: string }>) => (
  <div data-component="review-notice">
    {props.icon}
    <h3>{props.title}</h3>
    <p>{props.description}</p>
    {props.children}
  </div>
)
