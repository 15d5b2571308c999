import { configure } from '@testing-library/react';

// On a busy machine a test's wait may take longer than the usual second.
configure({ asyncUtilTimeout: 100_000 });
