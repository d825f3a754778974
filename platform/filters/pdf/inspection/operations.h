#pragma once
// A drawing that is written anew, one operation after the other.

#define POINTERHOLDER_TRANSITION 4
#include <qpdf/QPDFObjectHandle.hh>

#include <string>
#include <vector>

class OPERATIONFILTER : public QPDFObjectHandle::TokenFilter {
public:
    void handleToken(const QPDFTokenizer::Token& token) final
    {
        if (token.getType() == QPDFTokenizer::tt_inline_image) {
            write(operation_);  // the blank behind ID
            operation_.clear();
            writeToken(token);
            return;
        }
        operation_ += token.getRawValue();
        if (token.getType() == QPDFTokenizer::tt_space || token.getType() == QPDFTokenizer::tt_comment) return;
        if (token.getType() != QPDFTokenizer::tt_word) return operands_.push_back(token.getValue());
        understand(token.getValue());
        write(operation_);
        operation_.clear();
        operands_.clear();
    }
    void handleEOF() final { write(operation_); }

protected:
    virtual void understand(const std::string& name) = 0;  // it may change operation_

    std::string operation_;  // as it stands in the drawing, with the blanks before it
    std::vector<std::string> operands_;
};
