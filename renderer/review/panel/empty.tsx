import type { JSX, ParentProps } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import "./empty.css"

/** Nothing has changed, nothing since the last turn began, or nobody knows what that turn has changed. */
export function SessionReviewEmptyChangesV2(props: { reason: "changes" | "turn" | "unrecorded" }) {
  const { t } = useI18n()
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

/** Stands where there are no lines to show. */
export const ReviewNotice = (props: ParentProps<{ icon: JSX.Element; title: string; description: string }>) => (
  <div data-component="review-notice">
    {props.icon}
    <h3>{props.title}</h3>
    <p>{props.description}</p>
    {props.children}
  </div>
)
