/**
 * The environment of a program that must end by itself. `process.exit()`, which now and then hangs, ends it with the code 7
 * instead.
 */
export const withoutExit = {
  NODE_OPTIONS: `${process.env["NODE_OPTIONS"] ?? ""} --import=data:text/javascript,process.exit=()=>process.reallyExit(7)`
}
