const ANSWER_MS = 4000;
const LIST_OF_BRANCHES = 'application/x-git-upload-pack-advertisement';

/**
 * Whether everybody who reaches a host can read the repository there. Git itself would sign in as the user, by
 * whatever his settings, keys and passwords allow.
 */
export async function isPublicRemote({ protocol, host, hostname, pathname }: URL) {
  const place = /^https?:$/.test(protocol) ? `${protocol}//${host}` : `https://${hostname}`;
  const branches = `${place}${pathname.replace(/\/+$/, '')}/info/refs?service=git-upload-pack`;
  try {
    const response = await fetch(branches, { signal: AbortSignal.timeout(ANSWER_MS) });
    await response.body?.cancel();
    // Others lead to the page where people sign in.
    return response.ok && response.headers.get('content-type') === LIST_OF_BRANCHES;
  } catch {
    return false;
  }
}
