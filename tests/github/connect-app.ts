import type { Page } from 'playwright-core';
import type { TestApplication } from '../application-fixture';
import { callBridge } from '../signed-in-window';
import type { GitHub, User } from './github';

/** Connects the GitHub App, and approves it like a user who enters the displayed code on GitHub's page. */
export async function connectApp(application: TestApplication, page: Page, github: GitHub) {
  await page.evaluate(`DesktopBridge.githubIntegration.onDeviceApproval((approval) => {
    window.approval = approval;
  })`);
  const connected = callBridge(page, 'githubIntegration.connect');
  await application.openedAddress();
  const approval = await page.waitForFunction('window.approval');
  const { userCode } = (await approval.jsonValue()) as { userCode: string };
  github.devices.set(userCode, github.users[0] as User);
  return connected;
}
