import { event, request } from '../../../shared/channels/channel';
import type { IpcResult, ServiceRecord } from '../../../shared/ipc-result';

const answered = (name: string) => request<[payload: ServiceRecord], ServiceRecord>(name, 1);
const answeredById = (name: string) => request<[id: string], ServiceRecord>(name, 1);

/** The in-app browser's channels, by operation. */
export const BROWSER_WORKSPACE_IPC = {
  resolveForConversation: answered('browserWorkspace:resolveForConversation'),
  rebindConversationToProject: answered('browserWorkspace:rebindConversationToProject'),
  getState: answeredById('browserWorkspace:getState'),
  setVisible: answered('browserWorkspace:setVisible'),
  registerGuest: answered('browserWorkspace:registerGuest'),
  unregisterGuest: answered('browserWorkspace:unregisterGuest'),
  updateGuestViewport: answered('browserWorkspace:updateGuestViewport'),
  createTab: answered('browserWorkspace:createTab'),
  closeTab: answered('browserWorkspace:closeTab'),
  activateTab: answered('browserWorkspace:activateTab'),
  reorderTabs: answered('browserWorkspace:reorderTabs'),
  navigateTab: answered('browserWorkspace:navigateTab'),
  goBack: answered('browserWorkspace:goBack'),
  goForward: answered('browserWorkspace:goForward'),
  refreshTab: answered('browserWorkspace:refreshTab'),
  resolveLinkFavicon: request<[href: string], unknown>('browserWorkspace:resolveLinkFavicon', 1),
  requestShellApproval: answered('browserWorkspace:requestShellApproval'),
  updatePreviewConfig: answered('browserWorkspace:updatePreviewConfig'),
  deletePreviewConfig: answeredById('browserWorkspace:deletePreviewConfig'),
  getPendingEnvRequest: answeredById('browserWorkspace:getPendingEnvRequest'),
  getPendingEnvResumption: answeredById('browserWorkspace:getPendingEnvResumption'),
  ackPendingEnvResumption: answeredById('browserWorkspace:ackPendingEnvResumption'),
  submitPendingEnvRequest: answered('browserWorkspace:submitPendingEnvRequest'),
  dismissPendingEnvRequest: answered('browserWorkspace:dismissPendingEnvRequest'),
  teardownConversation: answeredById('browserWorkspace:teardownConversation'),
  teardownProject: answered('browserWorkspace:teardownProject'),
  envRequestChanged: event<ServiceRecord>('browserWorkspace:envRequestChanged'),
  stateChanged: event<ServiceRecord>('browserWorkspace:stateChanged'),
  guestInteraction: event<ServiceRecord>('browserWorkspace:guestInteraction'),
  previewStateChanged: event<ServiceRecord>('browserWorkspace:previewStateChanged'),
};

/** Drawing on pages of the in-app browser. */
export const BROWSER_ANNOTATION_IPC = {
  pick: request<[payload: ServiceRecord], ServiceRecord | null>(
    'browserWorkspace:annotation:pick',
    1,
  ),
  sync: request<[payload: ServiceRecord], IpcResult>('browserWorkspace:annotation:sync', 1),
  cancel: request<[payload: ServiceRecord], IpcResult>('browserWorkspace:annotation:cancel', 1),
};
