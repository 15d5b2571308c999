/** Answers whether the project has a file. One for a whole transcript may be replaced by another. */
export interface FileExistence {
  (path: string): Promise<boolean>;
  schedulerScope?: { current: FileExistence | null };
}

const MOST_TESTS = 8;

interface WaitingTest {
  fileExists: FileExistence;
  path: string;
  settle(exists: boolean): void;
}

interface Scheduler {
  running: number;
  waiting: WaitingTest[];
}

const schedulers = new WeakMap<object, Scheduler>();

async function run({ fileExists, path, settle }: WaitingTest): Promise<void> {
  const { schedulerScope } = fileExists;
  if (schedulerScope && schedulerScope.current !== fileExists) return settle(false);
  // What can't be inspected counts as absent.
  settle(await fileExists(path).catch(() => false));
}

function startTests(scheduler: Scheduler): void {
  while (scheduler.running < MOST_TESTS) {
    const test = scheduler.waiting.shift();
    if (!test) return;
    scheduler.running++;
    void run(test).then(() => {
      scheduler.running--;
      startTests(scheduler);
    });
  }
}

/** Tests a few files at a time, however many texts ask. */
export function testFile(fileExists: FileExistence, path: string): Promise<boolean> {
  const scope = fileExists.schedulerScope ?? fileExists;
  const scheduler = schedulers.get(scope) ?? { running: 0, waiting: [] };
  schedulers.set(scope, scheduler);
  return new Promise((settle) => {
    scheduler.waiting.push({ fileExists, path, settle });
    startTests(scheduler);
  });
}
