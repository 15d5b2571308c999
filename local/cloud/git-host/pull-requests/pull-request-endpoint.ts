import type { IncomingMessage } from 'node:http';
import {
  getVostrelGitRepositoryPath,
  isProjectId,
} from '../../../../base/common/vostrel-git-addresses';
import { parseUntrustedJson } from '../../parse-untrusted-json';
import { CloudError } from '../../service-module';

const LARGEST_BODY = 4 * 1024 * 1024;

/**
 * Returns the ID of the project if an address is the git host's endpoint for pull requests. Returns null for any other
 * address.
 */
export function getProjectIdFromPullRequestPath(path: string): string | null {
  const match = /^\/(?<repository>[^/]+\/(?<projectId>[^/]+))\/pull-requests$/.exec(path);
  const { repository, projectId } = match?.groups ?? {};
  if (!isProjectId(projectId)) return null;
  return `${repository}.git` === getVostrelGitRepositoryPath(projectId) ? projectId : null;
}

/** Reads the body of a request about pull requests, and parses it as JSON. It is validated later. */
export async function readPullRequestAction(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    chunks.push(chunk);
    size += chunk.length;
    if (size > LARGEST_BODY) {
      throw new CloudError(413, 'request_too_large', 'The request is too large.');
    }
  }
  try {
    return parseUntrustedJson(Buffer.concat(chunks).toString());
  } catch {
    throw new CloudError(400, 'invalid_json', 'The request is not valid JSON.');
  }
}
