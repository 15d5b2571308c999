import { randomUUID } from 'node:crypto';
import { chmod, link, lstat, mkdir, readdir, rm } from 'node:fs/promises';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';

/**
 * Who is alone on something, across processes: whoever listens on its socket. The system closes the
 * socket of a process that ends, however it ends, so there is nothing to clean up and no guessing
 * whether a holder still lives.
 *
 * The file of a dead socket stays behind. Taking it away and binding anew would let two starts at
 * once take away each other's. So each claim is a new file, numbered one above the dead one, and
 * made by linking, which fails for all but the first.
 */
export interface ClaimedSocket {
  /** Where others reach the holder. */
  address: string;
  /** The listening server when the claim succeeded; otherwise somebody else holds it. */
  server: Server | null;
}

const isWindows = process.platform === 'win32';

/** The same for every session of this user, whatever its environment says. */
const privateFolder = () => `/tmp/vostrel-${process.getuid?.()}`;

async function openPrivateFolder(): Promise<string> {
  const folder = privateFolder();
  await mkdir(folder, { mode: 0o700 }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error;
  });
  const facts = await lstat(folder);
  if (!facts.isDirectory() || facts.uid !== process.getuid?.()) {
    throw new Error(`"${folder}" belongs to somebody else. Remove it and start again.`);
  }
  if ((facts.mode & 0o077) !== 0) await chmod(folder, 0o700);
  return folder;
}

export function isAnswering(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address);
    socket.once('connect', () => {
      socket.destroy();
      resolve(true);
    });
    // A full queue or a refused permission is an answer too: somebody listens.
    socket.once('error', ({ code }: NodeJS.ErrnoException) =>
      resolve(code !== 'ECONNREFUSED' && code !== 'ENOENT'),
    );
  });
}

async function listen(address: string, onConnection: (socket: Socket) => void): Promise<Server> {
  const server = createServer(onConnection);
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(address, resolve);
  });
  // The holder lives for its own reasons.
  return server.unref();
}

/** `name` is a few letters and digits. */
export async function claimSocket(
  name: string,
  onConnection: (socket: Socket) => void,
): Promise<ClaimedSocket> {
  if (isWindows) return claimPipe(`\\\\.\\pipe\\vostrel-${name}`, onConnection);

  const folder = await openPrivateFolder();
  const claims = async () =>
    (await readdir(folder))
      .filter((file) => file.startsWith(`${name}-`))
      .map((file) => Number(file.slice(name.length + 1)))
      .sort((one, other) => one - other);
  const addressOf = (claim: number) => join(folder, `${name}-${claim}`);

  let server: Server | null = null;
  const own = join(folder, `new-${randomUUID().slice(0, 8)}`);
  try {
    for (;;) {
      const last = (await claims()).at(-1) ?? 0;
      if (last > 0 && (await isAnswering(addressOf(last)))) {
        server?.close();
        return { address: addressOf(last), server: null };
      }
      const claim = last + 1;
      const address = addressOf(claim);
      server ??= await listen(own, onConnection);
      try {
        await link(own, address);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue;
        throw error;
      }
      const all = await claims();
      if (all.at(-1) === claim) {
        const dead = all.slice(0, -1);
        await Promise.all(dead.map((older) => rm(addressOf(older), { force: true })));
        return { address, server };
      }
      // We were so slow that others came, went and took our number's file away.
      await rm(address, { force: true });
    }
  } catch (error) {
    server?.close();
    throw error;
  } finally {
    await rm(own, { force: true });
  }
}

/** Windows takes a pipe away with its process, and lets one server alone create it. */
async function claimPipe(
  address: string,
  onConnection: (socket: Socket) => void,
): Promise<ClaimedSocket> {
  try {
    return { address, server: await listen(address, onConnection) };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    return { address, server: null };
  }
}
