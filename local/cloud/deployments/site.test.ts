/*
 * Launches small Node.js programs through startAppVersion and checks when it resolves, why it
 * rejects and which command it runs. Each test writes a package.json and a fake server to a
 * temporary folder, then passes that folder with a command runner. Sites that start must be ended
 * by the test, because their processes would otherwise keep running. Some tests shorten
 * lostAfterMs, as the default patience is 60 seconds.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startAppVersion } from './site';
import { createCommandRunnerForPublishedApps } from './version-commands';

/**
 * Returns source code, not a server. The port is inserted as an expression, so both `0` and
 * `process.env.PORT` work.
 */
const listen = (port: string) => `require('node:http').createServer().listen(${port}, '127.0.0.1')`;

// Each row has a name, the server's source code and the expected reason. The second server never
// exits because of its interval, so the crash can only be noticed in its output. The third
// occupies a random port and then listens on it again, so the port in conflict isn't the assigned
// one.
it.each([
  ['listens on another port', listen('0'), /listens on port \d+, .* variable PORT/],
  [
    'waits for file changes after a crash',
    `console.log('[nodemon] app crashed - waiting for file changes before starting...');
     setTimeout(() => console.error('Error: no database'), 100);
     setInterval(() => {}, 1000);`,
    /crashed/,
  ],
  [
    'needs the port of its own preview',
    `const { createServer } = require('node:http');
     const preview = createServer().listen(0, () => createServer().listen(preview.address().port));`,
    /Port \d+ is already in use, .* PORT environment variable/,
  ],
])('stops waiting for an app that %s', async (_state, server, reason) => {
  const folder = mkdtempSync(join(tmpdir(), 'lost-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'package.json'), '{"scripts":{"start":"node server.js"}}');
  writeFileSync(join(folder, 'server.js'), server);
  const { signal } = new AbortController();
  const startCommand = createCommandRunnerForPublishedApps();
  const started = { folder, variables: {}, startCommand, signal, onOutput() {} };
  // With 0 ms, an app that crashes because its own port is taken could be rejected for that port just before it ends.
  await expect(startAppVersion({ ...started, lostAfterMs: 1 })).rejects.toThrow(reason);
});

it("startAppVersion keeps waiting for an app that doesn't accept connections yet if the app is still busy starting", async () => {
  const start = async (script: string, files: Record<string, string> = {}) => {
    const folder = mkdtempSync(join(tmpdir(), 'idle-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const manifest = JSON.stringify({ scripts: { start: script } });
    for (const [name, text] of Object.entries({ ...files, 'package.json': manifest })) {
      writeFileSync(join(folder, name), text);
    }
    const { signal } = new AbortController();
    const startCommand = createCommandRunnerForPublishedApps();
    const started = { folder, variables: {}, startCommand, signal, onOutput() {} };
    return startAppVersion({ ...started, lostAfterMs: 2000 });
  };
  // This process neither listens nor computes anything, so it counts as lost after 2 seconds.
  await expect(start('sleep 100')).rejects.toThrow(/accepts no connections/);
  // The message names a port, but the process stays alive, as a file watcher would. The reason
  // must come from the output rather than from the end of the process.
  const watcher = 'echo "listen EADDRINUSE: address already in use :::8080"; sleep 100';
  await expect(start(watcher)).rejects.toThrow(/Port 8080 is already in use/);
  // The build keeps the processor busy for 6 seconds, three times the patience of 2 seconds. A
  // plain timeout would reject this app before its server starts.
  const site = await start('node build.js && node server.js', {
    'build.js': 'for (const end = Date.now() + 6000; Date.now() < end; );',
    'server.js': listen('process.env.PORT'),
  });
  await site.end();
});

it('startAppVersion waits until the app listens on the port that was assigned to it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'late-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'package.json'), '{"scripts":{"start":"node server.js"}}');
  // Listens on a random port at once and on the assigned port 3 seconds later. An open port other
  // than PORT must therefore not end the wait immediately.
  const late = `${listen('0')}; setTimeout(() => ${listen('process.env.PORT')}, 3000)`;
  writeFileSync(join(folder, 'server.js'), late);
  const { signal } = new AbortController();
  const startCommand = createCommandRunnerForPublishedApps();
  const site = await startAppVersion({
    folder,
    variables: {},
    startCommand,
    signal,
    onOutput() {},
  });
  await site.end();
});

it('an app is refused if its start script runs the development server of Next.js through another script', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'next-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'package.json'), '{"scripts":{"start":"node run-all.js"}}');
  // The start script itself doesn't mention Next.js. Only the command line of the child process,
  // `node next dev`, reveals it.
  writeFileSync(
    join(folder, 'run-all.js'),
    "require('node:child_process').spawn('node', ['next', 'dev'])",
  );
  // The fake must listen on the assigned port, because startApp looks for the development server
  // only after that port is open.
  writeFileSync(join(folder, 'next'), listen('process.env.PORT'));
  const { signal } = new AbortController();
  const startCommand = createCommandRunnerForPublishedApps();
  const started = { folder, variables: {}, startCommand, signal, onOutput() {} };
  await expect(startAppVersion(started)).rejects.toThrow('Change it to “next start”.');
});

it.each([
  ['“next dev” without a build', 'next dev', []],
  ['“next start” with a build', 'next start -H "$HOST"', ['BUILD_ID']],
])(
  'a published Next.js app restarts in production mode only if a production build exists (%s)',
  async (_case, command, built) => {
    const folder = mkdtempSync(join(tmpdir(), 'next-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    writeFileSync(join(folder, 'package.json'), '{"scripts":{"start":"next dev"}}');
    mkdirSync(join(folder, '.next'));
    // An empty file is enough, because hasNextBuild checks only the name and whether the file
    // exists.
    for (const name of built) writeFileSync(join(folder, '.next', name), '');
    const programs = join(folder, 'node_modules/.bin');
    mkdirSync(programs, { recursive: true });
    // This replacement for Next.js ignores its arguments, so it starts with either command. It is
    // run by name, which requires the execute permission.
    const program = `#!/usr/bin/env node\n${listen('process.env.PORT')}`;
    writeFileSync(join(programs, 'next'), program, { mode: 0o755 });
    let output = '';
    const site = await startAppVersion({
      folder,
      variables: {},
      startCommand: createCommandRunnerForPublishedApps(),
      signal: new AbortController().signal,
      onOutput: (text) => {
        output += text;
      },
      wasLive: true,
    });
    // Ends the app before the assertion, so that no process is left behind if the output differs.
    // The program prints nothing itself, so the output is just the command that startApp reports.
    await site.end();
    expect(output).toBe(`$ ${command}\n`);
  },
);
