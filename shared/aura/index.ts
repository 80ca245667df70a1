/*
 * Hands the aura's `mount` to `publish` under one name.
 */
import {publish} from '../page-scope.ts';
import {mount} from './aura.ts';

publish({OstrelAura: {mount}});
