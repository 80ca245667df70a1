/*
 * Sends the installed app's link to its page, at load and on later fragment changes.
 */
import {followInstallLink} from './follow-install-link.ts';

followInstallLink(window);
