import { publish, publishAll } from '../../foundation/names/names.ts';
import { setStyleCompiler } from '../../records/styles/style-rules.ts';
import { CompiledStyle, compileStyle } from './compiled-style.ts';
import { SLDCompiler } from './sld-compiler.ts';
import { SLDProcessor } from './sld-processor.ts';

publishAll('Qel.Util', { CompiledStyle, SLDCompiler });
publish('Qel.Core.Kelvra.RecordProcessors.SLDProcessor', SLDProcessor);

// The style texts that the data service delivers are compiled here too.
setStyleCompiler(compileStyle);
