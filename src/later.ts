// Features that the first screen works without. They are fetched as soon as it has been painted; what happened
// meanwhile they read from `App`.
import { installLaterCore } from './core/later';
import { installDetail } from './detail';
import { startImports } from './imports/start';
// The list is searched and tidied without a network too.
import './library/record-actions';
import './library/search';
import './library/task-actions';
import './pipeline/generation-screen';
import { prefetchScreens } from './prefetch';

installDetail();
installLaterCore();
void startImports();
void prefetchScreens();
