/*
 * Tests the harness against real log files, in a temporary folder that is new for each test. The
 * first two tests use a fake console, and dispose the harness before reading, so that pending
 * records are on the disk. The last one runs a bundled program in its own process, because it has
 * to crash or exit.
 */
import { spawnSync } from 'node:child_process';
import { mkdtemp, readdir, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { createFakeDesktopShell } from '../../shell/fake';
import { DiagnosticsHarness } from './diagnostics-harness';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'harness-'));
});
afterEach(() => removeFolderWithRetries(folder));

const fakeConsole = () => {
  const call = () => vi.fn();
  return {
    log: call(),
    info: call(),
    warn: call(),
    error: call(),
    debug: call(),
    trace: call(),
  };
};
/**
 * Shortens the prefix of each record, so that `[…][record=3] [source=main] … [level=warn] text`
 * becomes `main warn: text`. Further lines of a message have no prefix and become separate items.
 */
const read = async (name: string) =>
  (await readFile(join(folder, 'raw', name), 'utf8'))
    .replace(/^\[.*?\[record=\d+\] \[source=(\w+)\] .*?\[level=(\w+)\]/gm, '$1 $2:')
    .trimEnd()
    .split('\n');

it('DiagnosticsHarness records console output of the main process and prints it', async () => {
  const output = fakeConsole();
  // Keeps the original mocks, because the harness replaces the methods of `output` itself.
  const bare = { ...output };
  const harness = new DiagnosticsHarness(folder, output);
  const sink = { capture: vi.fn(), flushNow: vi.fn() };
  harness.setLogSink(sink);
  output.log();
  output.warn('%s took %d ms', 'it', 5, { a: [1] });
  // The fixed stack makes the logged text the same on every computer.
  output.error('failed:', Object.assign(new Error('no'), { stack: 'Error: no\n    at f' }));
  output.trace('here');
  harness.mirrorSidecarLogToConsole('warn', 'said already');
  await harness.dispose();
  output.info('after the end');

  // The error takes two items, as its stack has two lines. The trace is followed by its call
  // stack, of which only the first line is read.
  const [marker, begun, nothing, warning, error, at, trace, first] = await read('main.log');
  expect([marker, begun, nothing]).toEqual([
    'app info: launch marker',
    'app info: Diagnostics harness initialized',
    'main info: (no arguments)',
  ]);
  expect([warning, error, at]).toEqual([
    'main warn: it took 5 ms { a: [ 1 ] }',
    'main error: failed: Error: no',
    '      at f',
  ]);
  expect(trace).toBe('main debug: here');
  // The first stack line must be the caller of `trace`, not the harness's own wrapper.
  expect(first).toContain('diagnostics-harness.test.ts');
  expect(bare.warn.mock.calls).toEqual([
    ['%s took %d ms', 'it', 5, { a: [1] }],
    ['[vostrel-sidecar]', 'said already'],
  ]);
  // Holds only if `dispose` has put back every original method.
  expect(output).toEqual(bare);
  // Counts `log`, `warn`, `error` and `trace`. The initialization entry came before the sink was
  // set, the mirrored line isn't recorded, and `info` came after `dispose`.
  expect(sink.capture).toHaveBeenCalledTimes(4);
});

it('DiagnosticsHarness records window events without the secrets in addresses', async () => {
  const harness = new DiagnosticsHarness(folder, fakeConsole());
  const { windows } = createFakeDesktopShell();
  const window = windows.create({ title: '', width: 1, height: 1 } as never);
  harness.attachWindow(window);
  const { contents } = window as unknown as (typeof windows.created)[number];
  await contents.load('https://ada:pw@app.example/chat?ticket=secret#part');
  contents.emit('console-message', {
    level: 3,
    text: 'No.',
    line: 7,
    source: 'https://a/b.js?t=1',
  });
  // This message counts as harmless, so it must be missing from the log despite its error level.
  contents.emit('console-message', {
    level: 3,
    text: 'ResizeObserver loop limit exceeded',
    line: 0,
    source: '',
  });
  contents.emit('unresponsive');
  await harness.dispose();
  // Leaves out indented lines, such as the location, which is checked below.
  expect((await read('renderer.log')).filter((line) => !line.startsWith('  '))).toEqual([
    'renderer info: did-finish-load https://app.example/chat',
    'renderer error: No.',
    'renderer warn: Renderer became unresponsive',
  ]);
  expect(await readFile(join(folder, 'raw', 'renderer.log'), 'utf8')).toContain(
    '\n  Location: https://a/b.js:7',
  );
});

// Neither program calls `dispose`, so the words reach the disk only through the synchronous flush
// on a crash or exit.
it.each([
  ['a crash', `setTimeout(() => { throw new Error('the last error'); }, 1)`, 'the last error'],
  ['an early end', `console.error('the last line'); process.exit(1)`, 'the last line'],
])('DiagnosticsHarness writes the last log lines to disk before %s', async (_name, end, words) => {
  const program = join(folder, 'program.mjs');
  await build({
    stdin: {
      contents: `
        import { DiagnosticsHarness } from './diagnostics-harness';
        new DiagnosticsHarness(${JSON.stringify(folder)});
        ${end}`,
      resolveDir: import.meta.dirname,
      loader: 'ts',
    },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: program,
    logLevel: 'error',
  });
  // Both endings give status 1: Node.js uses it for an uncaught exception, which the harness
  // observes without preventing the crash.
  expect(spawnSync(process.execPath, [program]).status).toBe(1);
  expect(await readdir(join(folder, 'raw'))).toContain('main.log');
  expect(await readFile(join(folder, 'raw', 'main.log'), 'utf8')).toContain(words);
});
