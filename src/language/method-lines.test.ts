/*
 * Checks that the scan reports the line of a method's name and not that of an earlier parenthesis.
 */
import { expect, test } from 'vitest'
import { methodLines } from './method-lines'

test('finds the line of each method name, below comments, attributes and macros', () => {
  const text = `<AxClass>
  <SourceCode>
    <Declaration><![CDATA[
class Rental { }
]]></Declaration>
    <Methods>
      <Method>
        <Name>new</Name>
        <Source><![CDATA[
    /// <summary>Starts with start().</summary>
    /* create()
       run() */
    #define.Version(2)
    [SysObsolete('Use construct()'),
     Hookable(false)]
    protected void new(int _days)
    {
        this.start();
    }
]]></Source>
      </Method>
      <Method>
        <Source><![CDATA[]]></Source>
      </Method>
      <Method>
        <Source><![CDATA[ [SysTestMethod] void start() {} ]]></Source>
      </Method>
    </Methods>
  </SourceCode>
</AxClass>`
  expect(methodLines(text, 10)).toEqual([16, 26])
  expect(methodLines(text, 1)).toEqual([16])
  // The same text with another root element gives no lines.
  expect(methodLines(text.replaceAll('AxClass', 'AxTable'), 10)).toEqual([])
})
