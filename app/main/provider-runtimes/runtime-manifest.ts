import { readFile } from 'node:fs/promises';
import { z } from 'zod';

const entry = z.object({
  provider: z.string(),
  platform: z.string(),
  arch: z.string(),
  version: z.string(),
  entrypoint: z.string(),
  archive: z.object({
    url: z.string(),
    sha256: z.string(),
    size: z.number(),
    format: z.string(),
  }),
  files: z.array(
    z.object({ path: z.string(), size: z.number(), mode: z.number(), sha256: z.string() }),
  ),
});
/** One version of an agent's program, with all files that its folder must contain. */
export type ProviderRuntime = z.output<typeof entry>;

const manifest = z.object({ schemaVersion: z.unknown(), runtimes: z.array(entry) });

/** Reads the manifest's entries for this computer: one for each of the two agent programs. */
export async function readPinnedRuntimes(
  manifestPath: string,
  architecture: string,
): Promise<ProviderRuntime[]> {
  const { schemaVersion, runtimes } = manifest.parse(
    JSON.parse(await readFile(manifestPath, 'utf8')),
  );
  const platformRuntimes = runtimes.filter(
    (each) => each.platform === 'darwin' && each.arch === architecture,
  );
  const providers = new Set(platformRuntimes.map(({ provider }) => provider));
  if (schemaVersion !== 1 || platformRuntimes.length !== 2 || providers.size !== 2) {
    throw new Error('Unsupported provider runtime manifest');
  }
  return platformRuntimes;
}

export function assertValidRuntimeDownload(
  { provider, version, archive }: ProviderRuntime,
  allowedUrlPrefix: string,
): void {
  const isPinned =
    ['claude', 'codex'].includes(provider) &&
    /^\d+\.\d+\.\d+$/.test(version) &&
    /^[0-9a-f]{64}$/.test(archive.sha256) &&
    archive.url.startsWith(allowedUrlPrefix) &&
    archive.format === 'tar.gz';
  if (!isPinned) throw new Error('Invalid pinned provider runtime');
}
