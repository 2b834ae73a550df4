// Parses multipart forms. Node's own parser blocks the process for seconds if a file is large.

interface Form {
  fields: Map<string, string>
  files: UploadedFile[]
}

export interface UploadedFile {
  name: string
  /** A view of the request's body, not a copy. */
  bytes: Buffer<ArrayBuffer>
}

/** Throws if the form is invalid or incomplete. */
export function parseForm(body: Buffer<ArrayBuffer>, contentType: string) {
  const [, quoted, bare] = /^multipart\/form-data\b.*;\s*boundary=(?:"([^"]+)"|([^;\s]+))/i.exec(contentType) ?? []
  const boundary = quoted ?? bare
  if (!boundary) throw new Error("No boundary")
  const form: Form = { fields: new Map(), files: [] }
  const delimiter = `\r\n--${boundary}`

  let at = body.indexOf(delimiter.slice(2)) + delimiter.length - 2
  while (body.toString("latin1", at, at + 2) === "\r\n") {
    const head = body.indexOf("\r\n\r\n", at)
    const end = body.indexOf(delimiter, head + 4)
    if (head === -1 || end === -1) throw new Error("A part has no end")
    add(form, body.toString("utf8", at, head), body.subarray(head + 4, end))
    at = end + delimiter.length
  }
  if (body.toString("latin1", at, at + 2) !== "--") throw new Error("The form has no end")
  return form
}

function add({ fields, files }: Form, head: string, bytes: Buffer<ArrayBuffer>) {
  const parameter = (name: string) =>
    new RegExp(`^content-disposition:.*;\\s*${name}="([^"]*)"`, "im")
      .exec(head)?.[1]
      ?.replace(/%(22|0A|0D)/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
  const [field, name] = [parameter("name"), parameter("filename")]
  if (field === undefined) throw new Error("A part has no name")
  if (name === undefined) fields.set(field, bytes.toString())
  else files.push({ name, bytes })
}
