/*
 * Posts requests about a pull request to one endpoint, where `action` in the body selects reading
 * the activity or adding a comment. Answers are typed `unknown`, so callers must check their
 * shape.
 */
import { apiJson, jsonRequest } from '../services/session/api-fetch';

const post = <Answer>(body: Record<string, unknown>, signal?: AbortSignal) =>
  apiJson<Answer>('/forge/pull-requests', { ...jsonRequest('POST', body), signal });

/** Reads and writes comments on pull requests in Vostrel Git. */
export const pullRequestActivityApi = {
  read: (projectId: string, number: number, signal?: AbortSignal) =>
    post<unknown>({ project_id: projectId, number, action: 'activity' }, signal),
  comment: (projectId: string, number: number, text: string) =>
    post<unknown>({ project_id: projectId, number, action: 'comments.create', body: text }),
};
