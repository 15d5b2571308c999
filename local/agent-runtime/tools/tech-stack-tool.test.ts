/*
 * Runs the tech stack tool in a temporary folder, first with neither of its two files and then
 * with both. The catalog path is stubbed in the environment, and both the stub and the folder are
 * removed afterwards.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import type { ToolCallContext } from './agent-tool';
import { techStackTool } from './tech-stack-tool';

let folder = '';
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

it('an agent can read the project’s tech stack and the user’s catalog of stacks, if they exist', async () => {
  folder = await mkdtemp(join(tmpdir(), 'tech-stack-'));
  const read = async () => (await techStackTool.run({}, { folder } as ToolCallContext)).text;
  // Set before the catalog exists, so the first read covers a configured path without a file.
  vi.stubEnv('VOSTREL_STACK_CATALOG_PATH', join(folder, 'catalog.yaml'));
  expect(await read()).toMatch(
    /has no docs\/tech-stack\.md.*The user has no preferred tech stacks/s,
  );

  await writeFile(join(folder, 'catalog.yaml'), 'web: [one]\n');
  await mkdir(join(folder, 'docs'));
  await writeFile(join(folder, 'docs/tech-stack.md'), 'We use two.\n');
  expect(await read()).toMatch(/We use two\..*web: \[one\]/s);
});
