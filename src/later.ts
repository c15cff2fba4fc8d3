// Features that the first screen works without. They are fetched as soon as it has been painted; what happened
// meanwhile they read from `App`.
import { installLaterCore } from './core/later';
import { installDetail } from './detail';
import { startImports } from './imports/start';
import './pipeline/generation-screen';

installDetail();
installLaterCore();
void startImports();
