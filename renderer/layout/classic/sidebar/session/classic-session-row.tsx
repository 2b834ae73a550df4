// A row of the sidebar that links to a session.

import { useLocation } from "@solidjs/router"
import { Match, type ParentProps, Show, Switch } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { Spinner } from "#renderer/kit/display/spinner.tsx"
import { NumberedName } from "#renderer/kit/display/text/numbered.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { flag } from "#renderer/kit/part.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { legacyNewSessionHref } from "#renderer/state/route/address.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { type DraftTab, isRouted, tabKey } from "#renderer/state/tabs/window-tab.ts"
import { sessionTitle } from "#renderer/sync/session/title.ts"
import "./classic-session-row.css"

/**
 * The status values are accessors, so a change of one updates only the parts of the row that read
 * it, without building the link again.
 */
interface SessionRowProps {
  session: Session
  /** The encoded directory, as used in addresses. */
  slug: string
  dense?: boolean | undefined
  /** Both prefetch the session before the click. */
  warmPress: () => void
  warmFocus: () => void
  sidebarOpened: () => boolean
  /**
   * Called on a click only while the sidebar isn't open.
   */
  clearHoverProjectSoon: () => void
  isWorking: () => boolean
  hasPermissions: () => boolean
  hasError: () => boolean
  unseenCount: () => number
  tint: () => string | undefined
}

/**
 * Shows at most one status, as `Switch` renders the first match: working, then a pending request,
 * then an error, then unseen messages. A session with an error and three unseen messages shows
 * just the error. Pointer down comes before the click, so the prefetch gets a head start on the
 * navigation.
 */
export function SessionRow(props: SessionRowProps) {
  const { t } = useLanguage()
  // Must equal the path in the address bar character for character, or the row is never marked as
  // the current page.
  const href = () => `/${props.slug}/session/${props.session.id}`
  const isShown = useIsShown(href)
  // The fallback applies only to null or undefined; an empty title would be kept.
  const title = () => sessionTitle(props.session.title) ?? t("command.session.new")
  return (
    <a
      data-component="classic-row"
      data-dense={flag(props.dense)}
      href={href()}
      aria-current={isShown() ? "page" : undefined}
      title={title()}
      draggable={false}
      onPointerDown={() => props.warmPress()}
      onFocus={() => props.warmFocus()}
      onClick={() => props.sidebarOpened() || props.clearHoverProjectSoon()}
    >
      <Switch>
        <Match when={props.isWorking()}>
          <Status kind="working" tint={props.tint()}>
            <Spinner />
          </Status>
        </Match>
        <Match when={props.hasPermissions()}>
          <Status kind="asks" tint={props.tint()}>
            <Icon name="hand-stop" size="small" />
          </Status>
        </Match>
        <Match when={props.hasError()}>
          <Status kind="error" tint={props.tint()}>
            <Icon name="circle-alert" size="small" />
          </Status>
        </Match>
        <Match when={props.unseenCount() > 0}>
          <Status kind="unseen" tint={props.tint()} />
        </Match>
      </Switch>
      <span data-slot="title">
        <NumberedName name={title()} />
      </span>
    </a>
  )
}

/**
 * The icon or spinner inside says nothing to a screen reader by itself, so the wrapper acts as an
 * image with a label. "unseen" passes no children, which leaves its look to the styles for
 * `data-status`.
 */
function Status(props: ParentProps<{ kind: "working" | "asks" | "error" | "unseen"; tint: string | undefined }>) {
  const { t } = useLanguage()
  // The kind is part of the translation key, as in `sidebar.session.asks`, so a new kind needs a
  // text of that name.
  const label = () => t(`sidebar.session.${props.kind}`)
  return (
    <span
      data-slot="status"
      data-status={props.kind}
      role="img"
      aria-label={label()}
      title={label()}
      style={{ color: props.tint }}
    >
      {props.children}
    </span>
  )
}

interface NewSessionItemProps {
  slug: string
  mobile?: boolean | undefined
  /**
   * If false, the label moves into a tooltip on the right.
   */
  sidebarExpanded: () => boolean
  clearHoverProjectSoon: () => void
  dense?: boolean
}

/**
 * Links to the directory's session path without an ID. On a phone or in a collapsed sidebar the
 * link is wrapped in a tooltip; otherwise it stands alone. Unlike the other rows here, it reads
 * from the layout itself whether the sidebar is open.
 */
export function NewSessionItem(props: NewSessionItemProps) {
  const { sidebar } = useLayout()
  const { t } = useLanguage()
  const href = () => `/${props.slug}/session`
  const isShown = useIsShown(href)
  // A component rather than an element, because both branches below use it and a DOM node can have
  // only one place.
  const Label = () => (
    <a
      data-component="classic-row"
      data-dense={flag(props.dense)}
      href={href()}
      aria-current={isShown() ? "page" : undefined}
      draggable={false}
      onClick={() => sidebar.opened() || props.clearHoverProjectSoon()}
    >
      <Icon name="edit" size="small" />
      <span data-slot="title">{t("command.session.new")}</span>
    </a>
  )
  return (
    <Show when={props.mobile || !props.sidebarExpanded()} fallback={<Label />}>
      <Tooltip placement={props.mobile ? "bottom" : "right"} gutter={10} value={t("command.session.new")}>
        <Label />
      </Tooltip>
    </Show>
  )
}

/** The row of a draft with text. */
export function DraftRow(props: { draft: DraftTab; sidebarOpened: () => boolean; clearHoverProjectSoon: () => void }) {
  const tabs = useTabs()
  const { t } = useLanguage()
  // Undefined while the tabs hold no info for this draft; the row then has no title text.
  const title = () => tabs.info[tabKey(props.draft)]?.title
  // Compares the route of the tabs, not the path as the other rows do: drafts of one directory may
  // differ only in the query.
  const isShown = () => isRouted(props.draft, tabs.route())
  return (
    <a
      data-component="classic-row"
      href={legacyNewSessionHref(props.draft.directory, props.draft.draftID)}
      aria-current={isShown() ? "page" : undefined}
      title={title()}
      draggable={false}
      onClick={() => props.sidebarOpened() || props.clearHoverProjectSoon()}
    >
      <span data-slot="title">{title()}</span>
      <span data-slot="draft">{t("quorvel.sessions.unsent")}</span>
    </a>
  )
}

/** Whether the page shows this path. The query is ignored, as it may name a draft. */
function useIsShown(href: () => string) {
  const location = useLocation()
  return () => location.pathname === href()
}
