import { once } from 'node:events';
import { createServer, type ListenOptions } from 'node:net';
import { portOf, replacePort } from '../../../../../shared/loopback-url';
import type { PreviewConfig } from '../../../contract/previews';
import { previewUsesAppReadiness, withPreviewUrl } from './preview-reported-url';

const NO_IPV6 = new Set(['EADDRNOTAVAIL', 'EAFNOSUPPORT']);

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? '';

async function listen(options: ListenOptions) {
  const server = createServer();
  server.listen(options);
  await once(server, 'listening');
  return server;
}

/** The port if nobody listens on it on this computer, else null; any free one for 0. */
export async function availablePort(requested: number): Promise<number | null> {
  const servers = [];
  try {
    const first = await listen({ host: '127.0.0.1', port: requested });
    servers.push(first);
    const { port } = first.address() as { port: number };
    try {
      servers.push(await listen({ host: '::1', port, ipv6Only: true }));
    } catch (error) {
      if (!NO_IPV6.has(codeOf(error))) throw error;
    }
    return port;
  } catch (error) {
    if (codeOf(error) === 'EADDRINUSE') return null;
    throw error;
  } finally {
    await Promise.all(servers.map((server) => new Promise((closed) => server.close(closed))));
  }
}

/** The recipe's words with another port; null where none of them names the port. */
function withPort(
  { args, env }: PreviewConfig,
  port: string,
  other: string,
): Pick<PreviewConfig, 'args' | 'env'> | null {
  const moved = args.map((word, place) => {
    if (word === `--port=${port}`) return `--port=${other}`;
    return word === port && args[place - 1] === '--port' ? other : word;
  });
  const isInEnv = env?.PORT === port;
  if (!isInEnv && moved.every((word, place) => word === args[place])) return null;
  return { args: moved, env: isInEnv ? { ...env, PORT: other } : env };
}

const KNOWN_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

const canMove = (recipe: PreviewConfig) =>
  KNOWN_HOSTS.includes(new URL(recipe.expectedUrl).hostname) && previewUsesAppReadiness(recipe);

/** The one that the server had at `last`, if it is free. */
async function findOtherPort(last: string | null): Promise<number> {
  const port = (last && (await availablePort(portOf(new URL(last))))) || (await availablePort(0));
  if (port === null) throw new Error('Could not allocate a local preview port.');
  return port;
}

/** Gives the server another port where somebody else has the one that its recipe names. */
export async function reconcilePreviewPort(
  recipe: PreviewConfig,
  last: string | null = null,
): Promise<PreviewConfig> {
  if (recipe.shell?.enabled || !canMove(recipe)) return recipe;
  const url = new URL(recipe.expectedUrl);
  const port = portOf(url);
  if (!withPort(recipe, String(port), '') || (await availablePort(port)) !== null) return recipe;
  const other = await findOtherPort(last);
  const words = withPort(recipe, String(port), String(other));
  return withPreviewUrl({ ...recipe, ...words }, replacePort(url, other).href);
}

/**
 * For a server that found its port taken: many read another one from the variable PORT. Null where it can't
 * be moved.
 */
export const findPortForEnvironment = async (
  recipe: PreviewConfig,
  last: string | null,
): Promise<number | null> =>
  recipe.env?.PORT === undefined && canMove(recipe) ? findOtherPort(last) : null;
