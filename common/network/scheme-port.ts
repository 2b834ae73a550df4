/**
 * Where an installed browser shows the app, its pages have the origin `http://localhost:6174` in place of
 * `mq://renderer`. Nothing listens on this port. A resolver rule redirects it, so that the origin is the same at every
 * start.
 */
export const schemePort = 6174
