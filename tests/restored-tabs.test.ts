import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFailed } from 'vitest';
import { TestApplication, TestCloud } from './application-fixture';
import { eventually, WAIT } from './eventually';
import { chooseInAccountMenu, chooseProject, openProjectTab } from './sidebar-steps';
import { addCollaborator, type CloudClient, createCloudClient, signIn } from './signed-in-window';

let cloud: TestCloud;
let application: TestApplication;
let ask: CloudClient;
let checkout: Record<string, string>;

beforeAll(async () => {
  cloud = await TestCloud.start();
  application = await TestApplication.start(cloud.address);
  ask = await createCloudClient(cloud);
});
afterAll(async () => {
  await application.remove();
  await cloud.stop();
});

async function newChat(title: string, project_id?: string): Promise<string> {
  const { id } = await ask('POST', '/chat/conversations', { project_id });
  await ask('PATCH', `/chat/conversations/${id}`, { title });
  return String(id);
}

const shows = (page: Page, title: string) =>
  page.getByRole('heading', { level: 1 }).getByText(title, { exact: true }).waitFor(WAIT);
const click = (page: Page, role: 'button' | 'menuitem', name: string | RegExp) =>
  page.getByRole(role, { name, exact: true }).click(WAIT);
const tabs = (page: Page) =>
  page
    .getByRole('tab')
    .evaluateAll((all) => all.map((tab) => [tab.textContent, tab.ariaSelected === 'true']));

it('the application restores the last chat and the tabs after a restart', async () => {
  onTestFailed(() => console.log(application.output));
  checkout = await ask('POST', '/projects', { name: 'Checkout' });
  await ask('POST', '/projects', { name: 'Website' });
  const totals = await newChat('Mend the totals', checkout.id);
  await newChat('An old idea', checkout.id);
  let page = await signIn(application, cloud);

  await chooseProject(page, 'Checkout');
  await click(page, 'button', /^Mend the totals/);
  await shows(page, 'Mend the totals');
  await click(page, 'button', 'Chat actions');
  await click(page, 'menuitem', 'Rename chat');
  await page.locator(':focus[aria-label="Rename chat"]').waitFor(WAIT);
  await page.keyboard.type('Mend the taxes');
  await page.keyboard.press('Enter');
  await eventually(async () =>
    expect(await ask('GET', `/chat/conversations/${totals}`)).toMatchObject({
      title: 'Mend the taxes',
    }),
  );

  await openProjectTab(page, 'Website');
  await shows(page, 'New chat');
  await click(page, 'button', 'Back');
  await shows(page, 'Mend the taxes');
  await click(page, 'button', 'Forward');
  await shows(page, 'New chat');

  await page.getByRole('tab', { name: 'Checkout' }).click();
  await shows(page, 'Mend the taxes');
  await click(page, 'button', /^An old idea/);
  await shows(page, 'An old idea');
  await click(page, 'button', 'Chat actions');
  await click(page, 'menuitem', 'Archive chat');
  await page.getByRole('button', { name: /^An old idea/ }).waitFor({ state: 'detached', ...WAIT });
  await shows(page, 'New chat');
  await click(page, 'button', /^Mend the taxes/);
  await shows(page, 'Mend the taxes');

  await application.stop();
  await application.resume();
  page = await application.page();
  await shows(page, 'Mend the taxes');
  await page.locator(':focus[aria-label="Message"]').waitFor(WAIT);
  await eventually(async () =>
    expect(await tabs(page)).toEqual([
      ['Checkout', true],
      ['Website', false],
    ]),
  );
});

it('another account sees only the project that is shared with it, until it loses access', async () => {
  onTestFailed(() => console.log(application.output));
  await chooseInAccountMenu(await application.page(), 'Logout');
  const page = await signIn(application, cloud, 'collaborator');
  await page.getByText('Create new Project').waitFor(WAIT);
  expect(await tabs(page)).toEqual([]);

  await addCollaborator(cloud, ask, checkout);
  await click(page, 'button', /^Mend the taxes/);
  await shows(page, 'Mend the taxes');
  const { members } = (await ask('GET', `/projects/${checkout.id}/memberships`)) as unknown as {
    members: { user_id: string; role: string }[];
  };
  const guest = members.find(({ role }) => role === 'member')?.user_id;
  await ask('DELETE', `/projects/${checkout.id}/members/${guest}`);
  await page.getByText('Create new Project').waitFor(WAIT);
});
