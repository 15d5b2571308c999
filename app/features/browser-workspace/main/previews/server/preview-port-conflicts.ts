import { once } from 'node:events';
import { createServer, type ListenOptions } from 'node:net';
import { getPort, replacePort } from '../../../../../shared/loopback-url';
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

/**
 * Returns the port if no program on this computer listens on it, and null otherwise. For 0, returns any free port.
 */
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

/**
 * Returns the configuration with another port in its arguments and its variable PORT. Returns null if neither contains
 * the port.
 */
function withPort(
  { args, env }: PreviewConfig,
  port: string,
  newPort: string,
): Pick<PreviewConfig, 'args' | 'env'> | null {
  const newArguments = args.map((argument, index) => {
    if (argument === `--port=${port}`) return `--port=${newPort}`;
    return argument === port && args[index - 1] === '--port' ? newPort : argument;
  });
  const isInEnv = env?.PORT === port;
  if (!isInEnv && newArguments.every((argument, index) => argument === args[index])) return null;
  return { args: newArguments, env: isInEnv ? { ...env, PORT: newPort } : env };
}

const KNOWN_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

const canMove = (config: PreviewConfig) =>
  KNOWN_HOSTS.includes(new URL(config.expectedUrl).hostname) && previewUsesAppReadiness(config);

/** Returns the port of the server's last URL if it is free, or any other free port. */
async function findOtherPort(lastUrl: string | null): Promise<number> {
  const port =
    (lastUrl && (await availablePort(getPort(new URL(lastUrl))))) || (await availablePort(0));
  if (port === null) throw new Error('Could not allocate a local preview port.');
  return port;
}

/** Gives the server another port if the configured port is in use. */
export async function reconcilePreviewPort(
  config: PreviewConfig,
  lastUrl: string | null = null,
): Promise<PreviewConfig> {
  if (config.shell?.enabled || !canMove(config)) return config;
  const url = new URL(config.expectedUrl);
  const port = getPort(url);
  if (!withPort(config, String(port), '') || (await availablePort(port)) !== null) return config;
  const newPort = await findOtherPort(lastUrl);
  const changes = withPort(config, String(port), String(newPort));
  return withPreviewUrl({ ...config, ...changes }, replacePort(url, newPort).href);
}

/**
 * Returns the port for the second attempt to start a server that found its port in use. The server gets it in the
 * variable PORT, which many servers read. Returns null if the server can't use another port.
 */
export const findPortForRestart = async (
  config: PreviewConfig,
  lastUrl: string | null,
): Promise<number | null> =>
  config.env?.PORT === undefined && canMove(config) ? findOtherPort(lastUrl) : null;
