import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import '../styles/index.css';
import './page-loading.css';
import { whenIdle } from '../kit/idle-moments';
import { leaveKeysToInputMethods } from '../kit/is-composing';
import { initAnalytics } from '../services/analytics/analytics';
import { preloadSettingsPage } from './loaded-settings-page';
import { Root } from './root';

initAnalytics();
leaveKeysToInputMethods();

const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <StrictMode>
      <Root />
    </StrictMode>,
  );
}

// Else the first code on the page asks for its font, and all is laid out anew when that comes.
setTimeout(() => whenIdle(() => void document.fonts.load('1em "JetBrains Mono Variable"')), 500);
setTimeout(() => whenIdle(preloadSettingsPage), 3000);
