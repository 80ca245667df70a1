/*
 * Publishes the installer for a worker's global scope; importing this alone installs nothing.
 */
import {publish} from '../page-scope.ts';
import {installOstrelPwa} from './install.ts';

publish({installOstrelPwa});
