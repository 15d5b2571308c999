import { afterEach, beforeEach, expect, it } from 'vitest';
import { TestApplication, TestCloud } from './application-fixture';
import { chooseProject, openSettings } from './sidebar-steps';
import { signIn } from './signed-in-window';

let cloud: TestCloud;
let application: TestApplication;

beforeEach(async () => {
  cloud = await TestCloud.start();
  application = await TestApplication.start(cloud.address);
});

afterEach(async () => {
  await application.remove();
  await cloud.stop();
});

async function callAsHost() {
  const answer = await fetch(`${cloud.address}/auth/dev-login`, {
    method: 'POST',
    body: JSON.stringify({ profile: 'host' }),
  });
  const { access_token } = (await answer.json()) as { access_token: string };
  return async (method: string, path: string, body: object) => {
    const response = await fetch(cloud.address + path, {
      method,
      headers: { Authorization: `Bearer ${access_token}` },
      body: JSON.stringify(body),
    });
    expect(response.ok).toBe(true);
    return (await response.json()) as { id: string };
  };
}

it('saved projects and chats are displayed without the cloud service, and updated when it is available again', async () => {
  const call = await callAsHost();
  const project = await call('POST', '/projects', { name: 'Checkout' });
  const { id } = await call('POST', '/chat/conversations', { project_id: project.id });
  await call('PATCH', `/chat/conversations/${id}`, { title: 'Mend the totals' });
  const first = await application.page();
  await first.getByRole('button', { name: 'Continue with GitHub' }).click();
  await cloud.signInAt(await application.openedAddress(), 'host');
  await first.getByText('Mend the totals').waitFor();

  await application.stop();
  await cloud.interrupt();
  await application.resume();
  const page = await application.page();
  await page.getByText('Mend the totals').waitFor();
  await page.getByRole('button', { name: 'Checkout' }).waitFor();

  await cloud.resume();
  const callAgain = await callAsHost();
  await callAgain('PATCH', `/chat/conversations/${id}`, { title: 'Mend the taxes' });
  await page.getByText('Mend the taxes').waitFor();
});

it('without the cloud service, the chats of all projects that the user has opened are displayed', async () => {
  const call = await callAsHost();
  for (const name of ['Checkout', 'Catalog']) {
    const { id: project_id } = await call('POST', '/projects', { name });
    const { id } = await call('POST', '/chat/conversations', { project_id });
    await call('PATCH', `/chat/conversations/${id}`, { title: `Improve the ${name}` });
  }
  const first = await signIn(application, cloud);
  for (const name of ['Checkout', 'Catalog', 'Checkout']) {
    await chooseProject(first, name);
    await first.getByText(`Improve the ${name}`).waitFor();
  }

  await application.stop();
  await cloud.interrupt();
  await application.resume();
  const page = await application.page();
  await page.getByText('Improve the Checkout').waitFor();
  await chooseProject(page, 'Catalog');
  await page.getByText('Improve the Catalog').waitFor();
});

it('the settings say that the models could not be loaded, and list them when the cloud service is available again', async () => {
  const first = await signIn(application, cloud);
  await first.getByRole('button', { name: 'Account menu' }).waitFor();

  await application.stop();
  await cloud.interrupt();
  await application.resume();
  const page = await application.page();
  await openSettings(page);
  await page.getByRole('button', { name: 'Models', exact: true }).click();
  const message = page.getByText('Could not load models. Try again.');
  await message.waitFor();

  await cloud.resume();
  await page.getByRole('switch', { name: 'Rehearsal (no AI)' }).waitFor();
  await message.waitFor({ state: 'detached' });
});
