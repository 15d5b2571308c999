/*
 * Validates what the Tasks service sends and converts it to the types that the board uses. Each
 * exported reader unwraps its kind of answer and hands the entries to readTask or readResult,
 * which pick the known fields and ignore the rest. The small helpers decide what an invalid field
 * means: the required ones throw the error made by refuse, and the optional ones return null or an
 * empty list. As errors aren't caught here, the caller gets either a complete result or an
 * exception.
 */
import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
import { TASK_STATUSES, type Task, type TaskImplementationRef, type TaskStatus } from './task';

type Fields = Record<string, unknown>;

export interface TaskReconciliationResult {
  taskId: string;
  outcome: string;
  repositoryFullName: string | null;
  number: number | null;
  fromStatus: TaskStatus | null;
  toStatus: TaskStatus | null;
  currentVersion: number | null;
  task: Task | null;
  message: string | null;
}

/**
 * The text must include its own article, if it needs one, since both “an invalid Task” and
 * “invalid reconciliation results” are inserted as they are.
 */
const refuse = (what: string) => new Error(`The Tasks service returned ${what}.`);

function fieldsOf(value: unknown, what: string): Fields {
  if (isRecord(value)) return value;
  throw refuse(what);
}

function text(value: unknown, label: string): string {
  if (hasText(value)) return value;
  throw refuse(`an invalid ${label}`);
}

/**
 * The function and the type `number` can share a name because TypeScript keeps values and types
 * apart. Only finite numbers pass, so a version '1' is refused.
 */
function number(value: unknown, label: string): number {
  if (typeof value === 'number' && Number.isFinite(value)) return value;
  throw refuse(`an invalid ${label}`);
}

/**
 * The comparison is strict, so a status in different case or with extra spaces is unknown.
 */
function status(value: unknown, label: string): TaskStatus {
  const known = TASK_STATUSES.find((candidate) => candidate === value);
  if (known) return known;
  throw refuse(`an unknown ${label}`);
}

const optionalText = (value: unknown) => (hasText(value) ? value : null);
const optionalNumber = (value: unknown) => (typeof value === 'number' ? value : null);
/**
 * Treats anything but an array as an empty list, so a task without criteria or pull requests is
 * still valid.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function readReference(value: unknown): TaskImplementationRef {
  const fields = fieldsOf(value, 'an invalid pull request reference');
  return {
    provider: optionalText(fields.provider) ?? 'github',
    repositoryFullName: text(fields.repository_full_name, 'pull request repository'),
    number: number(fields.number, 'pull request number'),
    url: optionalText(fields.url),
    title: optionalText(fields.title),
    state: optionalText(fields.state),
    merged: fields.merged === true,
  };
}

/**
 * The two lists differ in strictness: the criteria ['Works', 3] become ['Works'], while a pull
 * request without a number throws and the task is lost with it.
 */
export function readTask(value: unknown): Task {
  const fields = fieldsOf(value, 'an invalid Task');
  return {
    id: text(fields.id, 'Task id'),
    projectId: text(fields.project_id, 'project id'),
    sequence: number(fields.sequence, 'Task sequence'),
    displayId: text(fields.display_id, 'Task display id'),
    title: text(fields.title, 'Task title'),
    description: optionalText(fields.description),
    acceptanceCriteria: listOf(fields.acceptance_criteria).filter(
      (criterion) => typeof criterion === 'string',
    ),
    status: status(text(fields.status, 'Task status'), 'Task status'),
    position: text(fields.position, 'Task position'),
    version: number(fields.version, 'Task version'),
    implementationRefs: listOf(fields.implementation_refs).map(readReference),
    updatedAt: text(fields.updated_at, 'Task update time'),
  };
}

export function readTaskList(answer: unknown): Task[] {
  const { tasks } = fieldsOf(answer, 'an invalid Task list');
  if (!Array.isArray(tasks)) throw refuse('an invalid Task list');
  return tasks.map(readTask);
}

/**
 * An answer that isn't an object is “an invalid response”. An object without a task gets as far as
 * readTask and is “an invalid Task”.
 */
export const readArchivedTask = (answer: unknown): Task =>
  readTask(fieldsOf(answer, 'an invalid response').task);

/**
 * The statuses skip the text check, so any truthy value that isn't a known status is reported as
 * unknown.
 */
function readResult(value: unknown): TaskReconciliationResult {
  const fields = fieldsOf(value, 'an invalid reconciliation result');
  const { from_status, to_status, task } = fields;
  return {
    taskId: text(fields.task_id, 'Task id'),
    outcome: text(fields.outcome, 'reconciliation outcome'),
    repositoryFullName: optionalText(fields.repository_full_name),
    number: optionalNumber(fields.number),
    fromStatus: from_status ? status(from_status, 'source Task status') : null,
    toStatus: to_status ? status(to_status, 'target Task status') : null,
    currentVersion: optionalNumber(fields.current_version),
    task: task ? readTask(task) : null,
    message: optionalText(fields.message),
  };
}

/**
 * Without a literal true, the answer counts as not committed. The results are required even then.
 */
export function readReconciliation(answer: unknown) {
  const { committed, results } = fieldsOf(answer, 'an invalid reconciliation response');
  if (!Array.isArray(results)) throw refuse('invalid reconciliation results');
  return { committed: committed === true, results: results.map(readResult) };
}
