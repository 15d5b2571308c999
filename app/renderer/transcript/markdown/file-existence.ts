/**
 * Limits how many file checks run at the same time. A check joins the waiting list of its scope,
 * and when a running one settles, its slot goes to the next in line. Checks whose functions name
 * the same scope object share a scheduler; a function without a scope gets a scheduler of its own.
 */
export interface FileExistenceCheck {
  (path: string): Promise<boolean>;
  schedulerScope?: { current: FileExistenceCheck | null };
}

const MOST_TESTS = 8;

interface WaitingTest {
  fileExists: FileExistenceCheck;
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
  // While a test waits, the scope may move on to another function. The outdated test then answers
  // false without calling its function.
  if (schedulerScope && schedulerScope.current !== fileExists) return settle(false);
  // A file that can't be inspected counts as missing.
  const exists = await fileExists(path).catch(() => false);
  settle(exists);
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

/** Checks whether a file exists. At most eight checks run at a time for each `schedulerScope`. */
export function queueFileExistenceCheck(
  fileExists: FileExistenceCheck,
  path: string,
): Promise<boolean> {
  const scope = fileExists.schedulerScope ?? fileExists;
  const scheduler = schedulers.get(scope) ?? { running: 0, waiting: [] };
  schedulers.set(scope, scheduler);
  return new Promise((settle) => {
    scheduler.waiting.push({ fileExists, path, settle });
    startTests(scheduler);
  });
}
