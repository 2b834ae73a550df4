import type { JSX, ParentProps } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./empty.css"

/** The message for an empty review: there are no changes, or those of the last turn are unknown. */
export function SessionReviewEmptyChanges(props: { reason: "changes" | "turn" | "unrecorded" }) {
  const { t } = useLanguage()
  return (
    <ReviewNotice
      icon={<Icon name="review" size="large" />}
      title={t(`ui.sessionReviewV2.empty.${props.reason}.title`)}
      description={t(
        `ui.sessionReviewV2.empty.${props.reason === "unrecorded" ? "unrecorded" : "changes"}.description`
      )}
    />
  )
}

interface NoGitProps {
  pending: boolean
  /** Says why no version could be saved. */
  failure: string | undefined
  onInitGit: () => void
}

/** Offers to keep versions of the files. */
export function SessionReviewEmptyNoGit(props: NoGitProps) {
  const { t } = useLanguage()
  return (
    <ReviewNotice
      title={t("ui.sessionReviewV2.empty.noGit.title")}
      description={t("ui.sessionReviewV2.empty.noGit.description")}
    >
      <FirstVersionButton {...props} />
      <p role="alert">{props.failure}</p>
    </ReviewNotice>
  )
}

/** The same offer in one line, above the changes. */
export function SessionReviewNoGitLine(props: NoGitProps) {
  const { t } = useLanguage()
  return (
    <div data-component="review-no-git-line">
      <Tooltip value={t("ui.sessionReviewV2.empty.noGit.description")} placement="bottom-start">
        <span>{t("ui.sessionReviewV2.empty.noGit.title")}</span>
      </Tooltip>
      <FirstVersionButton {...props} />
      <p role="alert">{props.failure}</p>
    </div>
  )
}

function FirstVersionButton(props: NoGitProps) {
  const { t } = useLanguage()
  return (
    <Button size="small" disabled={props.pending} onClick={() => props.onInitGit()}>
      {t(props.pending ? "ui.sessionReviewV2.empty.noGit.actionLoading" : "ui.sessionReviewV2.empty.noGit.action")}
    </Button>
  )
}

/** Shown in place of a file's lines. */
export const ReviewNotice = (props: ParentProps<{ icon?: JSX.Element; title: string; description: string }>) => (
  <div data-component="review-notice">
    {props.icon}
    <h3>{props.title}</h3>
    <p>{props.description}</p>
    {props.children}
  </div>
)
