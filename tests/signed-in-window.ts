/*
 * Brings a test into a signed-in state in two separate ways: through the application's window, and
 * directly through the cloud service's HTTP interface. The window helpers work on a Playwright
 * page, while a cloud client is a function that keeps its own access token. The last helpers build
 * on these: one client invites and another accepts, and a project is created with the device
 * identity that the window reports.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { TestApplication, TestCloud } from './application-fixture';

/** Calls a function of `DesktopBridge`, through which the window's page communicates with the main process. */
export const callBridge = <Answer = Record<string, unknown>>(
  page: Page,
  member: string,
  ...args: unknown[]
): Promise<Answer> => page.evaluate(`DesktopBridge.${member}(...${JSON.stringify(args)})`);

export type Person = 'host' | 'collaborator';

export async function signIn(
  application: TestApplication,
  cloud: TestCloud,
  person: Person = 'host',
): Promise<Page> {
  const page = await application.page();
  await page.getByRole('button', { name: 'Continue with GitHub' }).click();
  // The click comes first, because it starts the sign-in whose address is then read from the
  // application. Nothing here waits for the window to change afterwards.
  await cloud.signInAt(await application.openedAddress(), person);
  return page;
}

export type CloudClient = (
  method: string,
  path: string,
  body?: object,
) => Promise<Record<string, string>>;

export async function createCloudClient(
  cloud: TestCloud,
  profile: Person = 'host',
): Promise<CloudClient> {
  // Shared with `ask`, which reads it at each call. The login request is therefore sent with an
  // empty token, and later ones with the token from its answer.
  let token = '';
  const ask: CloudClient = async (method, path, body) => {
    const response = await fetch(cloud.address + path, {
      method,
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
      body: body && JSON.stringify(body),
    });
    // Fails the test for a status outside 200 to 299, so callers only get the answers of
    // successful requests. A 204 has no body to parse and becomes an empty object.
    expect(response.ok, `${path}: ${response.status}`).toBe(true);
    return response.status === 204 ? {} : ((await response.json()) as Record<string, string>);
  };
  token = String((await ask('POST', '/auth/dev-login', { profile })).access_token);
  return ask;
}

/**
 * Makes the collaborator a member of the host's project. Returns a function that sends requests as the collaborator.
 */
export async function addCollaborator(
  cloud: TestCloud,
  host: CloudClient,
  project: { id?: string },
): Promise<CloudClient> {
  const guest = await createCloudClient(cloud, 'collaborator');
  const email = 'collaborator@vostrel.localhost';
  await host('POST', `/projects/${project.id}/members`, { email });
  const invitations = await guest('GET', '/projects/invitations/notifications');
  // The answer is a list here, hence the cast. Only the first invitation is accepted.
  const [invitation] = invitations as unknown as { invitation_id: string }[];
  await guest('POST', `/projects/invitations/${invitation?.invitation_id}/accept`);
  return guest;
}

/** Creates a project in the cloud service, and links it to a folder on this computer. */
export async function bindProject(page: Page, ask: CloudClient, folder: string) {
  const { device_id } = await callBridge<{ device_id: string }>(page, 'getDeviceIdentity');
  return ask('POST', '/projects', {
    name: 'Shop',
    checkout: {
      device_id,
      local_path: folder,
      realpath_key: folder,
      git_remote_fingerprint: 'none',
      git_root_fingerprint: 'none',
      checkout_kind: 'primary',
    },
  });
}
