import type { ProjectFiles } from './project-files';

const PROGRAM = /^(?!.*\.(?:config|test|spec)\.)[^.].*\.[cm]?js$/;
const USES_NETWORK =
  /(?:\brequire\(|\bfrom|\bimport)\s*['"](?:node:)?(?:https?|express|fastify|koa|hono|polka|restify|@hapi\/hapi|@hono\/node-server|socket\.io|ws)['"]/;
const LISTENS = /\.listen\(|\bserve\(|[sS]erver\(\s*(?:\d|\{[^}]*\bport\b)/;
/** Addresses of its own, or connections that stay open: many pages have a server that only shows them. */
const ANSWERS = new RegExp(
  [
    /\.on\(\s*['"]connection['"]/,
    /\.(?:get|post|put|patch|delete|all|route)\(\s*['"`]\/\w[^'"`.]*['"`]/,
    /\.use\(\s*['"`]\/\w[^'"`.]*['"`]\s*,(?!\s*\w+\.static\()/,
    /(?:url|pathname)\s*(?:===?|\.startsWith\()\s*['"`]\/\w[^'"`.]*['"`]/,
    /\bcase\s*['"`]\/\w[^'"`.]*['"`]/,
    /\bpath:\s*['"`]\/\w[^'"`.]*['"`]/,
  ]
    .map(({ source }) => source)
    .join('|'),
);

/** A program at the top of a project that pages beside it can't do without. */
export async function findServer(files: ProjectFiles): Promise<string | null> {
  for (const name of await files.names('')) {
    if (!PROGRAM.test(name)) continue;
    const text = (await files.read(name)) ?? '';
    if ([USES_NETWORK, LISTENS, ANSWERS].every((form) => form.test(text))) return name;
  }
  return null;
}
