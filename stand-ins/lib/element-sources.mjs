// Reads the elements of a package, and locates marker words the way the platform's tools count lines.
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'

const TOKEN =
  /<!\[CDATA\[(.*?)\]\]>|<Name>([^<]*)<\/Name>|<(\/?)(?:DataSource|Field|Control)(?:\s[^>]*[^/])?>/gs

/** Returns every element of the package's models. `kind` is its folder's name without "Ax". */
export function readElements(packageFolder) {
  // A model's folder can be a link, as for the real tools.
  const models = readdirSync(packageFolder).filter(
    (name) => !/^(bin|XppMetadata)$/i.test(name) && statSync(join(packageFolder, name)).isDirectory(),
  )
  return models.flatMap((model) =>
    subfolders(join(packageFolder, model))
      .filter((folder) => folder.startsWith('Ax'))
      .flatMap((folder) =>
        readdirSync(join(packageFolder, model, folder))
          .filter((file) => file.endsWith('.xml'))
          .map((file) => {
            const relativePath = join(model, folder, file)
            const text = readFileSync(join(packageFolder, relativePath), 'utf8')
            return { model, kind: folder.slice(2), name: basename(file, '.xml'), relativePath, text }
          }),
      ),
  )
}

/** Returns a location and the matched text for each line of the element's X++ that matches `marker`. */
export function findMarkers({ kind, name, text }, marker) {
  const pathKind = kind === 'DataEntityView' ? 'View' : kind
  return assembleSource(text).flatMap(({ code, method }, index) => {
    const match = marker.exec(code)
    if (!match) return []
    const location = {
      path: `dynamics://${pathKind}/${name}${method ? `/Method/${method}` : ''}`,
      elementType: method ? `${pathKind} Method` : pathKind,
      line: index + 1,
      column: match.index + 1,
    }
    return [{ location, text: match[0] }]
  })
}

/** The lines that the tools count: the declaration without its closing brace, then the methods in file order. */
function assembleSource(xml) {
  const sourceCode = /<SourceCode>.*<\/SourceCode>/s.exec(xml)?.[0] ?? ''
  const lines = []
  let method
  for (const [, block, name, slash] of sourceCode.matchAll(TOKEN)) {
    if (name !== undefined) method = name
    else if (block === undefined) {
      // A form's data sources, fields and controls are nested classes: three lines open one and two close it.
      lines.push(...Array(slash ? 2 : 3).fill({ code: '' }))
    } else if (method === undefined || method === 'classDeclaration') {
      const declaration = blockLines(block.slice(0, block.lastIndexOf('}')))
      lines.push(...declaration.map((code) => ({ code })))
    } else lines.push(...blockLines(block).map((code) => ({ code, method })))
  }
  return lines
}

function blockLines(block) {
  return block
    .replace(/^\r?\n/, '')
    .split(/\r?\n/)
    .slice(0, -1)
}

function subfolders(folder) {
  const entries = readdirSync(folder, { withFileTypes: true })
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
}
