import type { Environment } from '../../../base/common/setting-names';
import type { DesktopShell } from '../../shell';
import type { DiagnosticsHarness } from '../diagnostics/diagnostics-harness';
import type { LaunchLinks } from '../sign-in/launch-links';
import type { MainWindow } from '../window/main-window';

/** The objects and settings that all services can use. */
export interface StartupContext {
  shell: DesktopShell;
  /** Records the application's log output, including messages from before the window opens. */
  diagnostics: DiagnosticsHarness;
  /** The window, which is already open while the services are created. Its page is loaded afterwards. */
  mainWindow: MainWindow;
  openingLinks: LaunchLinks;
  env: Environment;
  apiBaseUrl: string;
  /** The folder with the scripts that run in web pages. */
  scriptFolder: string;
  userDataPath: string;
  isPackagedApp: boolean;
  restart: () => void;
  /** Quits without asking the user for confirmation, for programs that control the application. */
  quitWithoutConfirmation: () => void;
}

/** A long-lived part of the main process, which is created once. `Needs` lists the services that it uses. */
export interface Service<Value, Needs = unknown> {
  readonly create: (context: StartupContext, services: Needs) => Value;
  close?(value: Value): void | Promise<void>;
}
