/*
 * Keeps the chosen theme and colour scheme in a Solid context and paints the page from them. One
 * state object holds the committed choice and a preview that takes precedence over it. Memos
 * combine the two with the light or dark setting of the system, and an effect passes the result to
 * `applyThemeCss` and to the callback of the provider. Choosing a theme changes the state first
 * and loads the catalogue on demand afterwards, so a choice whose theme doesn't arrive is undone.
 * Choices are written to the preferences, and storage events bring in those made in other windows.
 */
import { batch, createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { readPreference, writePreference } from "#renderer/kit/preference.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { createState } from "#renderer/kit/state.ts"
import { defaultTheme } from "#renderer/kit/theme/catalogue/default.ts"
import { DEFAULT_THEME, isKnownTheme, normalize, themeIDs } from "#renderer/kit/theme/catalogue/ids.ts"
import { applyThemeCss, cacheThemeVariants, STORAGE_KEYS } from "#renderer/kit/theme/page-theme.ts"
import type { ColorScheme, Mode, ThemeFile } from "#renderer/kit/theme/theme.ts"

interface ThemeProps {
  /** Applies if the user has chosen no theme. */
  defaultTheme?: string
  onThemeApplied?: (theme: ThemeFile, mode: Mode, scheme: ColorScheme) => void
}

const context = createSimpleContext({ name: "Theme", init: createTheme })

export const ThemeProvider = context.provider

export function useTheme() {
  // The provider is above the language provider, so names are translated when they are needed.
  const theme = context.use()
  const i18n = useI18n()
  const name = (id: string) => (isKnownTheme(id) ? i18n.t(`theme.name.${id}`) : (theme.themes()[id]?.name ?? id))
  return { ...theme, name }
}

function createTheme(props: ThemeProps) {
  const stored = readPreference(STORAGE_KEYS.theme)
  // The prop counts only at creation. Changing it later doesn't switch the theme.
  const initial = normalize(stored) ?? normalize(untrack(() => props.defaultTheme)) ?? DEFAULT_THEME
  // Rewrites an entry that `normalize` changed or rejected. If nothing was stored, nothing is
  // written, so `defaultTheme` still applies at the next start.
  if (stored && stored !== initial) writePreference(STORAGE_KEYS.theme, initial)

  const [themes, setThemes] = createSignal<Readonly<Record<string, ThemeFile>>>({ [DEFAULT_THEME]: defaultTheme })
  const [state, update] = createState<{
    themeId: string
    scheme: ColorScheme
    preview: { themeId?: string; scheme?: ColorScheme }
  }>({ themeId: initial, scheme: toScheme(readPreference(STORAGE_KEYS.scheme)), preview: {} })
  const systemMode = createSystemMode()
  const modeOf = (scheme: ColorScheme) => (scheme === "system" ? systemMode() : scheme)
  const isAvailable = (id: string) => isKnownTheme(id) || Object.hasOwn(themes(), id)

  // While a theme loads, the page keeps the current one.
  const shownTheme = createMemo<ThemeFile | undefined>((last) => {
    const id = state.preview.themeId ?? state.themeId
    // An id that isn't available shows the default theme. Because `isAvailable` reads `themes()`,
    // registering that theme later switches the page to it. A catalogue theme that isn't loaded
    // yet gives `last`, which is undefined on the first run.
    return isAvailable(id) ? (themes()[id] ?? last) : defaultTheme
  })
  const shownScheme = createMemo(() => state.preview.scheme ?? state.scheme)
  const shownMode = createMemo(() => modeOf(shownScheme()))
  createEffect(
    on([shownTheme, shownMode, shownScheme], ([theme, mode, scheme]) => {
      // Happens at the start, while the first theme is still loading.
      if (!theme) return
      applyThemeCss(theme, mode)
      props.onThemeApplied?.(theme, mode, scheme)
    })
  )

  const registerTheme = (theme: ThemeFile) => void setThemes((known) => ({ ...known, [theme.id]: theme }))

  async function loadThemes() {
    const { paletteTheme } = await import("#renderer/kit/theme/catalogue/palettes.ts")
    const others = themeIDs.filter(isKnownTheme).filter((id) => id !== DEFAULT_THEME)
    // `known` comes last, so a theme that is already registered or loaded isn't replaced by a
    // second load.
    return setThemes((known) => ({ ...Object.fromEntries(others.map((id) => [id, paletteTheme(id)])), ...known }))
  }

  /** Calls `use` at once if the theme is loaded, and with undefined if it isn't available. */
  function withTheme(id: string, use: (theme: ThemeFile | undefined) => void) {
    if (!isAvailable(id)) return use(undefined)
    if (themes()[id]) return use(themes()[id])
    // `use` runs after a failure too. The theme is then missing from the record, so it receives
    // undefined.
    void loadThemes()
      .catch((error) => console.error(`Could not load the theme "${id}"`, error))
      .then(() => use(untrack(themes)[id]))
  }

  /** Stores only a theme that is committed and loaded, so that the next start never shows another one. */
  function commit(id: string, options: { store: boolean }) {
    update((draft) => (draft.themeId = id))
    withTheme(id, (theme) => {
      // Another theme may have been chosen during the load. If A is still loading when B is
      // committed, the callback of A must neither store nor revert anything.
      if (state.themeId !== id) return
      if (!theme) return revertTheme(id)
      cacheThemeVariants(theme)
      if (options.store) writePreference(STORAGE_KEYS.theme, id)
    })
  }

  /** Doesn't report a theme that failed to load as chosen. One from outside the catalogue may still be registered. */
  function revertTheme(id: string) {
    // The memo still holds the theme from before the failed choice, as it keeps the last one while
    // an id has no theme.
    const shownID = untrack(shownTheme)?.id ?? DEFAULT_THEME
    if (isKnownTheme(id)) update((draft) => (draft.themeId = shownID))
  }

  function setTheme(requested: string) {
    const id = normalize(requested)
    if (id && isAvailable(id)) commit(id, { store: true })
    else console.warn(`Theme "${requested}" not found`)
  }

  function setColorScheme(scheme: ColorScheme) {
    update((draft) => (draft.scheme = scheme))
    writePreference(STORAGE_KEYS.scheme, scheme)
  }

  function previewTheme(requested: string) {
    const id = normalize(requested)
    if (!id || !isAvailable(id)) return
    update((draft) => (draft.preview.themeId = id))
    withTheme(id, (theme) => {
      // A late failure must not remove a newer preview.
      if (!theme && state.preview.themeId === id) update((draft) => delete draft.preview.themeId)
    })
  }

  const cancelPreview = () => update((draft) => (draft.preview = {}))

  const commitPreview = () =>
    batch(() => {
      // The preview is cleared last because both conditions read it. The batch keeps the page from
      // being painted between the steps.
      if (state.preview.themeId) setTheme(state.preview.themeId)
      if (state.preview.scheme) setColorScheme(state.preview.scheme)
      cancelPreview()
    })

  function followOtherWindow({ key, newValue }: StorageEvent) {
    if (key === STORAGE_KEYS.scheme && newValue) update((draft) => (draft.scheme = toScheme(newValue)))
    const id = key === STORAGE_KEYS.theme && normalize(newValue)
    // The other window has already written the value, so it isn't stored again here.
    if (id && isAvailable(id)) commit(id, { store: false })
  }

  window.addEventListener("storage", followOtherWindow)
  onCleanup(() => window.removeEventListener("storage", followOtherWindow))
  // Starts loading the initial theme. Without this, a stored catalogue theme would stay unloaded
  // until something else called `loadThemes`.
  untrack(() => commit(initial, { store: false }))

  return {
    themeId: () => state.themeId,
    colorScheme: () => state.scheme,
    // Follows the committed scheme, while the page itself may show a previewed one.
    mode: () => modeOf(state.scheme),
    // Catalogue ids keep their order. Registered ones follow, sorted, and the set drops those that
    // occur in both.
    ids: () => [...new Set([...themeIDs, ...Object.keys(themes()).toSorted()])],
    themes,
    loadThemes,
    registerTheme,
    setTheme,
    setColorScheme,
    previewTheme,
    previewColorScheme: (scheme: ColorScheme) => update((draft) => (draft.preview.scheme = scheme)),
    commitPreview,
    cancelPreview
  }
}

function createSystemMode() {
  const query = matchMedia("(prefers-color-scheme: dark)")
  const [isDark, setDark] = createSignal(query.matches)
  const follow = () => setDark(query.matches)
  query.addEventListener("change", follow)
  onCleanup(() => query.removeEventListener("change", follow))
  return (): Mode => (isDark() ? "dark" : "light")
}

/** Must read the stored value like public/theme-preload.js. */
const toScheme = (stored: string | null): ColorScheme =>
  !stored || stored === "system" ? "system" : stored === "dark" ? "dark" : "light"
