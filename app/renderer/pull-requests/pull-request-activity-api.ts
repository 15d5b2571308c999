import { apiJson, jsonRequest } from '../services/session/api-fetch';

const ask = <Answer>(body: Record<string, unknown>, signal?: AbortSignal) =>
  apiJson<Answer>('/forge/pull-requests', { ...jsonRequest('POST', body), signal });

/** What is said about a pull request on the managed git host. */
export const pullRequestActivityApi = {
  read: (projectId: string, number: number, signal?: AbortSignal) =>
    ask<unknown>({ project_id: projectId, number, action: 'activity' }, signal),
  comment: (projectId: string, number: number, text: string) =>
    ask<unknown>({ project_id: projectId, number, action: 'comments.create', body: text }),
};
