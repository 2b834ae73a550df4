import type { JSX, ParentProps } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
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

/** Offers to keep versions of the files. `failure` says why that wasn't possible. */
export function SessionReviewEmptyNoGit(props: {
  pending: boolean
  failure: string | undefined
  onInitGit: () => void
}) {
  const { t } = useLanguage()
  return (
    <ReviewNotice
      title={t("ui.sessionReviewV2.empty.noGit.title")}
      description={t("ui.sessionReviewV2.empty.noGit.description")}
    >
      <Button size="small" disabled={props.pending} onClick={() => props.onInitGit()}>
        {t(props.pending ? "ui.sessionReviewV2.empty.noGit.actionLoading" : "ui.sessionReviewV2.empty.noGit.action")}
      </Button>
      <p role="alert">{props.failure}</p>
    </ReviewNotice>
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
