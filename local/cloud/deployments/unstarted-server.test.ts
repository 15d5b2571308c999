/*
 * Checks the advice for projects whose pages are published without their server. The first test
 * has a server in its source code, while the second mentions one only in a script of package.json,
 * which leads to the separate advice for json-server.
 */
import { expect, it } from 'vitest';
import { createProjectFiles } from '../../../base/node/project/project-files-fixture';
import { getWarningIfServerIsNotPublished } from './unstarted-server';

it('if an app is published without its server, the user is told which start script to add', async () => {
  const files = createProjectFiles({
    'package.json': '{}',
    'backend/api.js': "require('express')().get('/api/goods', list).listen(3001)",
  });
  const nothing = createProjectFiles({});
  expect(await getWarningIfServerIsNotPublished({ isStatic: true }, files, nothing)).toMatch(
    /^Only the app’s pages are online, not its server\. .*"start": "cd backend && node api.js" .* answer “\/” with index\.html\.$/,
  );
  // Without `isStatic`, a program already runs for the version, so the result is null whatever the
  // files contain.
  expect(await getWarningIfServerIsNotPublished({}, files, nothing)).toBeNull();
});

it('if an app uses json-server, the suggested start script serves both the API and the built pages', async () => {
  // The match ends at the closing quote, then ` --port 3001` is removed, and `--static dist --port
  // $PORT` is added at the end.
  const scripts = {
    build: 'vite build',
    dev: 'concurrently "vite" "json-server --watch db.json --port 3001 --routes routes.json"',
  };
  const built = { 'dist/index.html': '' };
  const files = createProjectFiles({
    'index.html': '',
    'package.json': JSON.stringify({ scripts }),
    ...built,
  });
  expect(
    await getWarningIfServerIsNotPublished({ isStatic: true }, files, createProjectFiles(built)),
  ).toContain(
    '"start": "json-server --watch db.json --routes routes.json --static dist --port $PORT"',
  );
});
