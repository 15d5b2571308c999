import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import {
  BaseSequencer,
  type Reporter,
  type TestModule,
  type TestProject,
  type TestSpecification,
} from 'vitest/node';

const root = join(import.meta.dirname, '..');
const record = join(root, 'test-seconds.json');
/** Test files that take less time than this aren't recorded, because their position in the run order hardly matters. */
const MIN_RECORDED_SECONDS = 2;

const readRecord = (): Record<string, number> => JSON.parse(readFileSync(record, 'utf8'));
const nameOf = (moduleId: string) => relative(root, moduleId).replaceAll('\\', '/');

/**
 * Starts the slowest test files first, so that a run doesn't end with a slow file while all other processors are idle.
 * Alternates between the Vitest projects, because some mostly wait while others mostly compute.
 */
export class SlowestFirstSequencer extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const record = readRecord();
    const secondsOf = ({ moduleId }: TestSpecification) => record[nameOf(moduleId)] ?? 1;
    const sorted = (await super.sort(files)).sort(
      (one, other) => secondsOf(other) - secondsOf(one),
    );
    const begun = new Map<TestProject, number>();
    const places = sorted.map((file) => {
      const before = begun.get(file.project) ?? 0;
      begun.set(file.project, before + secondsOf(file));
      return { file, before };
    });
    const placeOf = ({ file, before }: (typeof places)[number]) =>
      file.project.config.isolate ? before / (begun.get(file.project) ?? 1) : 1;
    return places.sort((one, other) => placeOf(one) - placeOf(other)).map(({ file }) => file);
  }
}

/**
 * Records how long the test files of a run took. To use it, run `npx vitest run --reporter=./tests/slowest-first.ts`.
 */
export default class DurationsRecorder implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const all = readRecord();
    for (const module of modules) all[nameOf(module.moduleId)] = secondsOf(module);
    const seconds = Object.entries(all)
      .filter(([name, seconds]) => seconds >= MIN_RECORDED_SECONDS && existsSync(join(root, name)))
      .sort(([, one], [, other]) => other - one);
    writeFileSync(record, `${JSON.stringify(Object.fromEntries(seconds), null, 2)}\n`);
  }
}

/** Returns the duration of a test file including its imports, which take most of the time in tests of the window. */
function secondsOf(module: TestModule): number {
  const { duration, collectDuration, setupDuration, environmentSetupDuration } =
    module.diagnostic();
  return Math.round((duration + collectDuration + setupDuration + environmentSetupDuration) / 1000);
}
