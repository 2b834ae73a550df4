// The desktop's colours for a writing page, as the product's CSS variables.

export const writingThemeCss = /* css */ `
:root[data-qv-color-scheme="light"] {
  --theme-surface-1: #fffefc;
  --theme-surface-hover: #f2f0eb;
  --theme-text-1: #1f2125;
  --theme-text-2: #50504e;
  --theme-text-muted: #6a6965;
  --theme-border: #e7e4dd;
  --theme-border-strong: #85837d;
  --theme-accent: #24599e;
  --theme-accent-weak: #dfe9f8;
}
:root[data-qv-color-scheme="dark"] {
  --theme-surface-1: #1c1e22;
  --theme-surface-hover: #2b2e33;
  --theme-text-1: #e6e5e0;
  --theme-text-2: #b9b9b6;
  --theme-text-muted: #a4a5a6;
  --theme-border: #383b41;
  --theme-border-strong: #808287;
  --theme-accent: #8fb8f0;
  --theme-accent-weak: #213047;
}
`

/** The button's size must match `BUTTON_SIZE`. ":root" gives the rules a higher specificity than the product's own. */
export const writingDockCss = /* css */ `
:root .lambrek-writing-dock__fab {
  width: 32px;
  height: 32px;
  padding: 0;
  border: 1px solid var(--theme-border);
  border-radius: 8px;
  background: var(--theme-surface-1);
  color: var(--theme-text-2);
  box-shadow: none;
}
:root .lambrek-writing-dock__fab:hover {
  border-color: var(--theme-border-strong);
  background: var(--theme-surface-hover);
  color: var(--theme-text-1);
  transform: none;
}
:root .lambrek-writing-dock__fab--playing {
  border-color: var(--theme-accent);
  background: var(--theme-accent-weak);
  color: var(--theme-accent);
}
:root .lambrek-writing-dock__fab svg {
  width: 16px;
  height: 16px;
}
:root .lambrek-writing-dock {
  display: flex;
  flex-direction: column;
  box-sizing: border-box;
  width: 264px;
  max-width: calc(100vw - 16px);
  max-height: min(320px, 100vh - 16px);
  overflow: hidden;
  border: 1px solid var(--theme-border);
  border-radius: 12px;
  background: var(--theme-surface-1);
  color: var(--theme-text-1);
}
:root .lambrek-writing-dock > * {
  flex: none;
}
:root .lambrek-writing-dock > .lambrek-writing-dock__scroll {
  flex: 0 1 auto;
  min-height: 0;
  overflow: hidden auto;
  overscroll-behavior: contain;
}
:root .lambrek-writing-dock__fab:focus-visible,
:root .lambrek-writing-dock button:focus-visible {
  outline: 2px solid var(--theme-accent);
  outline-offset: 1px;
}
`
