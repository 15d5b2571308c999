const CATEGORIES = [
  'disabled-by-default-devtools.timeline',
  'disabled-by-default-devtools.timeline.frame',
  'devtools.timeline',
  'blink.user_timing',
  '__metadata',
];

async function trace(page, act) {
  const browser = page.context().browser();
  await browser.startTracing(page, { categories: CATEGORIES });
  await act();
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString());
  const { pid, tid } = traceEvents.find(
    ({ name, args }) => name === 'thread_name' && args.name === 'CrRendererMain',
  );
  const own = traceEvents.filter((event) => event.pid === pid && event.tid === tid);
  return {
    tasks: own.filter(({ name }) => name === 'RunTask'),
    frames: own.filter(({ name }) => name === 'BeginMainThreadFrame').map(({ ts }) => ts),
    timeOf: (mark) => own.find(({ name }) => name === mark).ts,
  };
}

/** Returns the longest time that the main thread was blocked by a single task. */
export async function longestTask(page, act) {
  const { tasks } = await trace(page, act);
  // Avoids `Math.max(...tasks)`, because there may be more tasks than a function can have arguments.
  const longest = { block: 0, work: 0 };
  for (const { dur = 0, tdur = 0 } of tasks) {
    longest.block = Math.max(longest.block, dur / 1000);
    longest.work = Math.max(longest.work, tdur / 1000);
  }
  return longest;
}

/**
 * Makes the page render frames continuously. Otherwise, a single measured frame could include all the work since the
 * last visible change.
 */
function drawSteadily() {
  requestAnimationFrame(function draw() {
    globalThis.nextFrame = requestAnimationFrame(draw);
  });
}

/**
 * Returns the longest time that the page worked on one frame, from the beginning of the frame to that of the next one.
 */
export async function longestFrame(page, act) {
  await page.evaluate(drawSteadily);
  const { tasks, frames } = await trace(page, act);
  await page.evaluate('cancelAnimationFrame(nextFrame)');
  const sums = frames.map(() => ({ block: 0, work: 0 }));
  let frame = -1;
  for (const { ts, dur = 0, tdur = 0 } of tasks.toSorted((a, b) => a.ts - b.ts)) {
    // Chromium reports a new frame only after that frame's first task has started. A task during which a frame is
    // reported therefore belongs to the new frame.
    while (frame + 1 < frames.length && frames[frame + 1] < ts + dur) frame++;
    const sum = sums[frame];
    if (!sum) continue;
    sum.block += dur / 1000;
    sum.work += tdur / 1000;
  }
  return {
    block: Math.max(...sums.map(({ block }) => block)),
    work: Math.max(...sums.map(({ work }) => work)),
  };
}

/** Returns the time between two performance marks of the page, and how much processor time the page used in between. */
export async function timeBetween(page, from, to, act) {
  const { tasks, timeOf } = await trace(page, act);
  const [start, end] = [timeOf(from), timeOf(to)];
  const between = tasks.filter(({ ts, dur = 0 }) => ts + dur > start && ts < end);
  return {
    block: (end - start) / 1000,
    work: between.reduce((sum, { tdur = 0 }) => sum + tdur, 0) / 1000,
  };
}

const median = (values) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];

export const medianOf = (rounds) => ({
  block: median(rounds.map(({ block }) => block)),
  work: median(rounds.map(({ work }) => work)),
});

/** Prints a result directly, because Vitest would buffer the output of `console.log`. */
export const print = (name, { block, work }) =>
  process.stdout.write(`${name}\t${block.toFixed(1)}\t${work.toFixed(1)}\tms\n`);
