import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { unstartedServer } from './unstarted-server';

it.each([
  [{ build: 'vite build', start: 'vite' }, '"start": "node api.js"'],
  [{ build: 'vite build', start: 'node api.js' }, null],
])('tells of a server that is not started with %j: %s', async (scripts, advice) => {
  const folder = mkdtempSync(join(tmpdir(), 'unstarted-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'dist'));
  writeFileSync(join(folder, 'dist/index.html'), 'Shop');
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts }));
  const server = "require('express')().get('/api/goods', list).listen(3001)";
  writeFileSync(join(folder, 'api.js'), server);
  const told = await unstartedServer(folder);
  if (advice) expect(told).toContain(advice);
  else expect(told).toBeNull();
});
