/** The key of an X++ test method in the node states of a test run. The key of a class is its name. */
export function methodKey({ className, method }: { className: string; method: string }): string {
  return `${className}/${method}`
}
