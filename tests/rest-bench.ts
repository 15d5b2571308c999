/**
 * `npm run bench:rest`: measures the resources that the application uses while a chat is open and the user does
 * nothing, compared with a plain browser that shows a blinking caret. Prints the processor time during a minute as a
 * percentage of one processor, and the memory in megabytes.
 */
import { readFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { it, onTestFinished } from 'vitest';
import { openBrowser } from './browser';
import { WAIT } from './eventually';
import { findProcesses } from './find-processes';
import { sendPrompt } from './send-prompt';
import { WorkingApplication } from './working-application';

/** How long to wait after the start, until all programs have finished their startup work. */
const CALM_MS = 120_000;
const MEASURED_MS = 60_000;
const TICKS_PER_SECOND = 100;
const PLAYWRIGHT_PROFILE = 'playwright_chromiumdev_profile';

interface Taken {
  name: string;
  ticks: number;
  memory: number;
}

async function readProcess(id: number): Promise<Taken> {
  const read = (file: string) => readFile(`/proc/${id}/${file}`, 'utf8').catch(() => '');
  const [stat, command, sizes] = await Promise.all([
    read('stat'),
    read('cmdline'),
    read('smaps_rollup'),
  ]);
  const [user = 0, system = 0] = stat
    .slice(stat.lastIndexOf(')') + 2)
    .split(' ')
    .slice(11, 13)
    .map(Number);
  const [, kind] = /--type=([\w-]+)/.exec(command) ?? [];
  const [, size = 0] = /^Pss:\s+(\d+)/m.exec(sizes) ?? [];
  const program = command
    .split('\0')
    .slice(0, 2)
    .map((word) => word.split('/').at(-1));
  return { name: kind ?? program.join(' '), ticks: user + system, memory: Number(size) / 1024 };
}

async function measureBoth(programs: Record<string, number[]>): Promise<void> {
  await delay(CALM_MS);
  const ids = Object.values(programs).flat();
  const before = new Map(
    await Promise.all(ids.map(async (id) => [id, await readProcess(id)] as const)),
  );
  await delay(MEASURED_MS);
  for (const [title, own] of Object.entries(programs)) {
    const all = await Promise.all(
      own.map(async (id) => {
        const { name, ticks, memory } = await readProcess(id);
        const seconds = (ticks - (before.get(id)?.ticks ?? 0)) / TICKS_PER_SECOND;
        return { name, percent: (seconds * 1000 * 100) / MEASURED_MS, memory };
      }),
    );
    const rows = all.filter(({ name }) => name);
    const sum = (key: 'percent' | 'memory') => rows.reduce((total, row) => total + row[key], 0);
    console.log(`${title}: ${sum('percent').toFixed(1)} %, ${sum('memory').toFixed(0)} MB`);
    for (const { name, percent, memory } of rows.sort((a, b) => b.percent - a.percent)) {
      console.log(`  ${percent.toFixed(2)} % ${memory.toFixed(0)} MB ${name}`);
    }
  }
}

it('measures processor time and memory while a chat is open and the user does nothing', async () => {
  const others = new Set(await findProcesses(PLAYWRIGHT_PROFILE));
  const browser = await openBrowser();
  onTestFinished(() => browser.close());
  const bare = await browser.newPage();
  await bare.setContent('<input autofocus>');
  const ofBrowser = (await findProcesses(PLAYWRIGHT_PROFILE)).filter((id) => !others.has(id));

  const working = await WorkingApplication.startInRepository();
  onTestFinished(() => working.stop());
  const { application, cloud, page } = working;
  await sendPrompt(page, 'write index.html: <title>Hello</title>');
  await page.getByText('1 file changed').waitFor(WAIT);
  await measureBoth({
    'bare-browser': ofBrowser,
    application: [...(await application.processes()), ...(await findProcesses(cloud.folder))],
  });
});
