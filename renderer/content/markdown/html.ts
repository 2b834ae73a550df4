// Lists the HTML that an answer may contain. The converter shows other tags as text, and the sanitizer enforces this.

const words = (list: string) => list.trim().split(/\s+/)

export const htmlTags = words(`
  a abbr b blockquote br caption center cite code dd del details div dl dt em figcaption figure font h1 h2 h3 h4 h5 h6
  hr i img ins kbd li mark ol p pre q rp rt ruby s samp small span strong sub summary sup table tbody td tfoot th thead
  tr u ul var svg
`)

/** Allowed only inside an `svg`. */
export const drawingTags = words(`
  animate animatetransform circle clippath defs desc ellipse g line lineargradient marker path pattern polygon
  polyline radialgradient rect set stop text title tspan
`)

export const allowedAttributes = words(`
  align alt class color colspan data-formula dir height href id lang open rel rowspan src start style target title width
  attributename begin by clip-path cx cy d dominant-baseline dur dx dy fill fill-opacity fill-rule font-family font-size
  font-style font-weight from gradienttransform gradientunits keytimes marker-end marker-mid marker-start markerheight
  markerunits markerwidth offset opacity orient patternunits points preserveaspectratio r refx refy repeatcount rx ry
  stop-color stop-opacity stroke stroke-dasharray stroke-linecap stroke-linejoin stroke-opacity stroke-width text-anchor
  to transform type values viewbox x x1 x2 xmlns y y1 y2
`)

/** Returns the path of the file that an address names, without a line number, or undefined if it names none. */
export function linkedFile(address: string) {
  const [, path] = /^(?![a-z][a-z\d+.-]*:|[/\\]{2})([^#?]*[^/\\#?]\.\w+?)(:\d+)*([#?].*)?$/i.exec(address) ?? []
  try {
    // A name may contain a plain "%". A Windows drive has a slash before it, as in a file URL.
    return path && decodeURIComponent(path.replace(/%(?![\da-f]{2})/gi, "%25")).replace(/^\/(?=[a-z]:[/\\])/i, "")
  } catch {
    return path
  }
}

/** Class of a `pre` with highlighted code. */
export const CODE_CLASS = "shiki Kestrune"
