import { publish } from '../foundation/names/names.ts';
import { SurfaceContainerFactory } from './container-factory.ts';

publish('Qel.Toolkit.UI.Surfaces.SurfaceContainerFactory', SurfaceContainerFactory);
