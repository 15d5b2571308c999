import type { Environment } from '../../../base/common/setting-names';
import type { DesktopShell } from '../../shell';
import type { DiagnosticsHarness } from '../diagnostics/diagnostics-harness';
import type { OpeningLinks } from '../sign-in/opening-links';
import type { MainWindow } from '../window/main-window';

/** What every service may build upon. */
export interface StartupContext {
  shell: DesktopShell;
  /** Records since before the window was opened. */
  diagnostics: DiagnosticsHarness;
  /** Open since before the services were loaded; its page comes after them. */
  mainWindow: MainWindow;
  openingLinks: OpeningLinks;
  env: Environment;
  apiBaseUrl: string;
  /** Holds what the build has made for pages. */
  scriptFolder: string;
  userDataPath: string;
  isPackagedApp: boolean;
  restart: () => void;
  /** For those who drive the application and cannot answer a question. */
  quitWithoutQuestion: () => void;
}

/** A long-lived part of the main process, built once; `Needs` names the services it works with. */
export interface Service<Value, Needs = unknown> {
  readonly create: (context: StartupContext, services: Needs) => Value;
  /** A promise is waited for before the next service is closed. */
  close?(value: Value): void | Promise<void>;
}
