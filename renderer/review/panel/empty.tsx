import type { JSX, ParentProps } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import "./empty.css"

const REASONS = {
  changes: "ui.sessionReviewV2.empty.changes",
  turn: "ui.sessionReviewV2.empty.turn",
  unrecorded: "ui.sessionReviewV2.empty.unrecorded"
} as const

/** Nothing has changed, nothing since the last turn began, or nobody knows what that turn has changed. */
export function SessionReviewEmptyChangesV2(props: { reason: keyof typeof REASONS }) {
  const { t } = useI18n()
  return (
    <ReviewNotice
      icon={<Icon name="review" size="large" />}
      title={t(`${REASONS[props.reason]}.title`)}
      description={t(
        props.reason === "unrecorded"
          ? "ui.sessionReviewV2.empty.unrecorded.description"
          : "ui.sessionReviewV2.empty.changes.description"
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
