import { configure } from '@testing-library/react';
import { STEP_TIMEOUT_MS } from '../../tests/patience';

configure({ asyncUtilTimeout: STEP_TIMEOUT_MS });
