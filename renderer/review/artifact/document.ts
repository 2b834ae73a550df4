import scrollBar from "#renderer/kit/scroll/bar.css?raw"

const policy =
  "default-src 'none'; img-src data: blob:; style-src 'unsafe-inline'; font-src data:; base-uri 'none'; form-action 'none'"

/** A page around the fragment, for a sandboxed frame. It runs no script and loads nothing. */
export const artifactDocument = (fragment: string, styles: string) =>
  `<!doctype html><html><head><meta charset="utf-8">` +
  `<meta name="viewport" content="width=device-width, initial-scale=1">` +
  `<meta http-equiv="Content-Security-Policy" content="${policy}">` +
  `<style>${scrollBar}${styles}</style></head><body>${fragment}</body></html>`
