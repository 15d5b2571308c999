/*
 * Turns the untyped answers of the Tasks service into typed tasks and reconciliation results. The
 * exported parsers check that the answer is an object, then build a new object field by field,
 * from snake_case names to camelCase ones. Required fields go through helpers that throw, so a
 * single bad one rejects the whole answer, even a list of many tasks. Optional fields fall back to
 * null, an empty list or a default instead. No state is kept between calls.
 */
import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
import { TASK_STATUSES, type Task, type TaskImplementationRef, type TaskStatus } from './task';

type Fields = Record<string, unknown>;

/**
 * Only the task id and the outcome are required. The other fields are null if the service leaves
 * them out.
 */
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
 * Returns the error instead of throwing it, because the `throw` in the callers tells the compiler
 * that they end there without a value. The argument completes the sentence: “an invalid Task id”
 * gives “The Tasks service returned an invalid Task id.”
 */
const createError = (problem: string) => new Error(`The Tasks service returned ${problem}.`);

function parseObject(value: unknown, problem: string): Fields {
  if (isRecord(value)) return value;
  throw createError(problem);
}

function parseText(value: unknown, label: string): string {
  if (hasText(value)) return value;
  throw createError(`an invalid ${label}`);
}

/**
 * Rejects NaN and infinite values, and doesn't convert strings: 7 passes, but '7' throws.
 */
function parseNumber(value: unknown, label: string): number {
  if (typeof value === 'number' && Number.isFinite(value)) return value;
  throw createError(`an invalid ${label}`);
}

/**
 * Returns the matching entry of TASK_STATUSES, which already has the type TaskStatus, so the
 * unknown value needs no cast.
 */
function parseStatus(value: unknown, label: string): TaskStatus {
  const knownStatus = TASK_STATUSES.find((candidate) => candidate === value);
  if (knownStatus) return knownStatus;
  throw createError(`an unknown ${label}`);
}

const optionalText = (value: unknown) => (hasText(value) ? value : null);
const optionalNumber = (value: unknown) => (typeof value === 'number' ? value : null);
const toArray = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/**
 * An invalid reference throws and so makes the whole task invalid. Only a literal true counts as
 * merged.
 */
function readReference(value: unknown): TaskImplementationRef {
  const fields = parseObject(value, 'an invalid pull request reference');
  return {
    provider: optionalText(fields.provider) ?? 'github',
    repositoryFullName: parseText(fields.repository_full_name, 'pull request repository'),
    number: parseNumber(fields.number, 'pull request number'),
    url: optionalText(fields.url),
    title: optionalText(fields.title),
    state: optionalText(fields.state),
    merged: fields.merged === true,
  };
}

/**
 * The status is checked twice to tell two errors apart: a missing one is “an invalid Task status”,
 * an unfamiliar text “an unknown Task status”. Acceptance criteria that aren't strings are dropped
 * without an error.
 */
export function parseTask(value: unknown): Task {
  const fields = parseObject(value, 'an invalid Task');
  return {
    id: parseText(fields.id, 'Task id'),
    projectId: parseText(fields.project_id, 'project id'),
    sequence: parseNumber(fields.sequence, 'Task sequence'),
    displayId: parseText(fields.display_id, 'Task display id'),
    title: parseText(fields.title, 'Task title'),
    description: optionalText(fields.description),
    acceptanceCriteria: toArray(fields.acceptance_criteria).filter(
      (criterion) => typeof criterion === 'string',
    ),
    status: parseStatus(parseText(fields.status, 'Task status'), 'Task status'),
    position: parseText(fields.position, 'Task position'),
    version: parseNumber(fields.version, 'Task version'),
    implementationRefs: toArray(fields.implementation_refs).map(readReference),
    updatedAt: parseText(fields.updated_at, 'Task update time'),
  };
}

/**
 * A missing list is an error, so that a broken answer isn't mistaken for a project without tasks.
 * An empty array is valid.
 */
export function parseTaskList(response: unknown): Task[] {
  const { tasks } = parseObject(response, 'an invalid Task list');
  if (!Array.isArray(tasks)) throw createError('an invalid Task list');
  return tasks.map(parseTask);
}

export const parseArchivedTask = (response: unknown): Task =>
  parseTask(parseObject(response, 'an invalid response').task);

/**
 * A missing, null or empty status becomes null, but any other value must be a known status.
 * Likewise, a task may be missing, but one that is present must be complete.
 */
function parseReconciliationResult(value: unknown): TaskReconciliationResult {
  const fields = parseObject(value, 'an invalid reconciliation result');
  const { from_status, to_status, task } = fields;
  return {
    taskId: parseText(fields.task_id, 'Task id'),
    outcome: parseText(fields.outcome, 'reconciliation outcome'),
    repositoryFullName: optionalText(fields.repository_full_name),
    number: optionalNumber(fields.number),
    fromStatus: from_status ? parseStatus(from_status, 'source Task status') : null,
    toStatus: to_status ? parseStatus(to_status, 'target Task status') : null,
    currentVersion: optionalNumber(fields.current_version),
    task: task ? parseTask(task) : null,
    message: optionalText(fields.message),
  };
}

export function parseTaskUpdatesFromPullRequests(response: unknown): {
  committed: boolean;
  results: TaskReconciliationResult[];
} {
  const { committed, results } = parseObject(response, 'an invalid reconciliation response');
  if (!Array.isArray(results)) throw createError('invalid reconciliation results');
  return { committed: committed === true, results: results.map(parseReconciliationResult) };
}
